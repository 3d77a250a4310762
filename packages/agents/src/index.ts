// The door of the agent loop and the session runtime. The types are the words in which hosts and extensions speak to them.
export type * from './extensions/types.ts'
export { rewriteImages, rewriteTexts } from './messages/index.ts'
export {
  AuthRefreshCoordinator,
  buildGatewayProviderOptions,
  ProviderCircuitBreaker,
  ReliabilityExecutor,
} from './model/index.ts'
export { AgentRuntime } from './runtime/agentRuntime.ts'
export type * from './runtime/types.ts'
export { SessionRuntime } from './session/index.ts'
export type * from './session/index.ts'
