export {
  AppStoreProvider,
  useAppActions,
  useSelectedSession,
  useSelectedSessionId,
  useSessions,
  useSessionsError,
  useSessionsLoaded,
} from './AppStoreProvider.tsx'
export { AuthProvider, useAuth } from './auth.tsx'
export { useCapabilities } from './capabilities.ts'
export { notifyPersistFailure, useConfigValue } from './config.ts'
export { useFolders } from './folders.ts'
export { useLanguage } from './language.ts'
export { liveRuns, useLiveRun, useLiveRunPart } from './liveRun.ts'
export { reloadModelOptions, useModelOptions } from './modelOptions.ts'
export { recheckActiveOrganization, useOrganizationId } from './organization.ts'
export { IDLE_RUN, isWaitingHumanInteraction, type OpeningPrompt, type RunRecord } from './runRecord.ts'
export { sessionActions } from './sessionActions.ts'
export { clearSessionDraft, COMPOSER_FOCUS_EVENT, moveToSessionComposer, type SessionDraft } from './sessionDrafts.ts'
export { useSessionDraft } from './useSessionDraft.ts'
