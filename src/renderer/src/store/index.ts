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
export { SessionCleanupError } from './appStore.ts'
export { AuthProvider, useAuth } from './auth.tsx'
export { useCapabilities } from './capabilities.ts'
export { useConfigValue } from './config.ts'
export { getRendererDeviceId } from './deviceId.ts'
export { useFolders } from './folders.ts'
export { useLanguage } from './language.ts'
export { liveRuns, useLiveRun } from './liveRun.ts'
export type { LiveRunsStore } from './liveRuns.ts'
export { followModels, reloadModelOptions, useModelOptions } from './modelOptions.ts'
export { newId } from './newId.ts'
export { recheckActiveOrganization, useOrganizationId } from './organization.ts'
export { folderNameOf, samePath } from './paths.ts'
export { providerList } from './providers.ts'
export { isWaitingHumanInteraction, type RunRecord } from './runRecord.ts'
export { sessionActions } from './sessionActions.ts'
export {
  clearSessionDraft,
  COMPOSER_FOCUS_EVENT,
  moveToSessionComposer,
  readDraft,
  updateDraft,
} from './sessionDrafts.ts'
export { SharedReading } from './sharedReading.ts'
export { Store, storePerKey, useStore } from './store.ts'
export { readStorage, readStoredJson, writeStorage } from './storage.ts'
export { useSessionDraft } from './useSessionDraft.ts'
