// The door of the agent loop and the session runtime.
