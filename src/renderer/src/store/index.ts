export {
  AppStoreProvider,
  useAppActions,
  useSelectedSession,
  useSelectedSessionId,
  useSession,
  useSessions,
  useSessionsError,
  useSessionsLoaded,
} from './AppStoreProvider.tsx'
export { AuthProvider, useAuth } from './auth.tsx'
export { useCapabilities } from './capabilities.ts'
export { useConfigValue } from './config.ts'
export { useFolders } from './folders.ts'
export { useLanguage } from './language.ts'
export { liveRuns, useLiveRun } from './liveRun.ts'
export { followModels, reloadModelOptions, useModelOptions } from './modelOptions.ts'
export { recheckActiveOrganization, useOrganizationId } from './organization.ts'
export { isWaitingHumanInteraction, type RunRecord } from './runRecord.ts'
export { sessionActions } from './sessionActions.ts'
export { clearSessionDraft, COMPOSER_FOCUS_EVENT, moveToSessionComposer } from './sessionDrafts.ts'
export { useSessionDraft } from './useSessionDraft.ts'
