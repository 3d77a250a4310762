// The door of the agent loop and the session runtime.
export * from './messages/index.ts'
export * from './model/index.ts'
export type * from './runtime/types.ts'
