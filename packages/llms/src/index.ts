// The door of the model gateway.
