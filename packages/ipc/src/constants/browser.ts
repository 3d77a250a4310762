/** Owns the tabs of a session's own agent, and those that the person opens. */
export const MAIN_AGENT_KEY = 'main'
