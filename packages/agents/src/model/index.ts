export { createAgentModelFromApiHandler, toAgentModelEvents } from './agentModel.ts'
export type { ModelHandlerSource } from './agentModel.ts'
export { AuthRefreshCoordinator } from './authRefreshCoordinator.ts'
export type { CredentialRefresh } from './authRefreshCoordinator.ts'
export {
  buildGatewayProviderOptions,
  resolveRuntimeConfig,
  toGatewayCapabilities,
  toGatewayConfiguredModel,
} from './gatewayConnection.ts'
export type { GatewayFactory, ModelSelection } from './gatewayConnection.ts'
export { ProviderCircuitBreaker } from './providerCircuitBreaker.ts'
export type { CircuitSnapshot } from './providerCircuitBreaker.ts'
export { raceWithAbort } from './raceWithAbort.ts'
export { beginStream, wrapAgentModelWithReliability } from './reliableAgentModel.ts'
export type { ReliableModelOptions } from './reliableAgentModel.ts'
export { ReliabilityError } from './reliabilityError.ts'
export type { ReliabilityEvent, ReliabilityTarget } from './reliabilityError.ts'
export { ReliabilityExecutor, validateFallback } from './reliabilityExecutor.ts'
export type { ExecutionRequest, ReliabilityClock } from './reliabilityExecutor.ts'
export { summarizeModelRequest } from './requestSummary.ts'
export type { ModelRequestSummary } from './requestSummary.ts'
export { canFallback, computeRetryDelay, isRetryableFailure, resolveRetryPolicy } from './retryPolicy.ts'
export type { Criticality, RetryPolicy } from './retryPolicy.ts'
