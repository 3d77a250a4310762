// What every program needs that runs agents. Each subject of the engine has a door of its own beside it: "@loomdesk/engine-core/jobs"
// is that of background jobs.
export type {
  AgentRunResult,
  AgentRuntimeHooks,
  AgentRuntimeSnapshot,
  BeforeToolControl,
  ExtensionCommand,
  MessageBuilderContribution,
  SessionExtension,
} from '@loomdesk/engine-agents'
export { TarvoCore } from './host/index.ts'
export type * from './host/index.ts'
// For programs that leave it to the engine to remember providers and people's sign-ins.
export {
  createOAuthClientCallbacks,
  exchangeTarvoAuthorizationCode,
  fetchLiveProviderModels,
  getProviderAuthHandler,
  listOpenAICodexModels,
  pollOpenAICodexDeviceAuth,
  ProviderSettingsManager,
  registerCatalogModels,
  startOpenAICodexDeviceAuth,
} from '@loomdesk/engine-llms'
