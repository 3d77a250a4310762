// The door of the agent loop and the session runtime.
export type * from './runtime/types.ts'
