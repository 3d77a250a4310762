export {
  type AutomationEvent,
  AUTOMATION_EVENT_CAUSES_ATTRIBUTE,
  AUTOMATION_EVENT_GIT_HEAD_CHANGED,
  AUTOMATION_EVENT_ORIGIN_ATTRIBUTE,
  AUTOMATION_EVENT_RUN_FINISHED,
  AUTOMATION_EVENT_WORKSPACE_FILES_CHANGED,
  AutomationEventCatalog,
  type AutomationEventDescriptor,
  BUILT_IN_AUTOMATION_EVENT_TYPES,
  UnknownAutomationEventTypeError,
} from './automationEvents.ts'
export {
  type AutomationRunContext,
  type AutomationRuntimeHandlers,
  AutomationStoppedError,
  AutomationUnreachedError,
  type AutomationWork,
  describeTriggerEvent,
  UNATTENDED_INSTRUCTIONS,
} from './automationRuntime.ts'
export { CronEventIngress, type IngestedEvent, type SuppressedFire } from './cronEventIngress.ts'
export { CronReconciler } from './cronReconciler.ts'
export type {
  CronEventLogRecord,
  CronExtensionKind,
  CronMode,
  CronRunRecord,
  CronRunStatus,
  CronSpec,
  CronSpecRecord,
} from './cronRecords.ts'
export { validateCronPattern } from './cronPattern.ts'
export type { CronClaim, NewCronRun } from './cronRunStore.ts'
export { fromWallClock, getLocalTimezone, getNextCronTime, validateTimezone } from './cronSchedule.ts'
export { CronService } from './cronService.ts'
export { CronWatcher } from './cronWatcher.ts'
export {
  type ExecutionStatus,
  type HubScheduleInput,
  runToExecution,
  type Schedule,
  type ScheduleExecution,
  specToSchedule,
} from './hubSchedule.ts'
export {
  deleteCronRunReport,
  readCronRunReport,
  type RunReportData,
  type RunToolCall,
  type RunUsage,
  writeCronRunReport,
} from './runReport.ts'
export { MaintenanceServiceRegistry, registerEngineMaintenanceServices } from './maintenanceServices.ts'
export type { ScheduledRunGuards } from './runGuards.ts'
export { ScheduleBook, type ScheduleStats, type UpcomingRun } from './scheduleBook.ts'
export {
  createBackgroundJobTargetAdapter,
  createMaintenanceTargetAdapter,
  createNotificationTargetAdapter,
} from './targetAdapters.ts'
export { slugifyCronSpecName } from './specFields.ts'
export { type CronSpecsLocation, resolveCronSpecsDir } from './specFile.ts'
export {
  readScheduleOwner,
  readSchedulePermissions,
  readScheduleTarget,
  readWorkflowTarget,
  type SchedulePermissions,
} from './specMetadata.ts'
export { ScheduleRevisionConflict, SqliteCronStore } from './sqliteCronStore.ts'
export { buildNotesSystemPromptSection } from './startRequest.ts'
