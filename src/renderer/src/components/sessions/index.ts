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
export { isAutomationRun } from './isAutomationRun.ts'
export type { LiveRun } from './liveRun.ts'
export {
  isActive,
  isAgentWaiting,
  isWaitingHumanInteraction,
  type OpeningPrompt,
  type ProviderRetry,
  type RunRecord,
} from './runRecord.ts'
export { sessionActions } from './sessionActions.ts'
export { runOf, useLiveRun } from './useLiveRun.ts'
export { workspaceStates } from './workspaceStates.ts'
