// The door of the agent loop and the session runtime.
export * from './extensions/index.ts'
export * from './messages/index.ts'
export * from './model/index.ts'
export { AgentRuntime } from './runtime/agentRuntime.ts'
export type * from './runtime/types.ts'
export * from './session/index.ts'
