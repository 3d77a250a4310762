export {
  AppStoreProvider,
  useAppActions,
  useSelectedSession,
  useSession,
  useSessions,
  useSessionsError,
  useSessionsLoaded,
} from './AppStoreProvider.tsx'
export { SessionCleanupError } from './appStore.ts'
export { liveRuns, useLiveRun } from './liveRun.ts'
export type { LiveRunsStore } from './liveRuns.ts'
export {
  isActive,
  isAgentWaiting,
  isWaitingHumanInteraction,
  type OpeningPrompt,
  type ProviderRetry,
  type RunRecord,
} from './runRecord.ts'
export { sessionActions } from './sessionActions.ts'
export { workspaceStates } from './workspaceStates.ts'
