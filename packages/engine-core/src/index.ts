// The door of the engine: what the application uses of it.
export { rewriteImages } from '@loomdesk/engine-agents'
export type {
  AgentRunResult,
  AgentRuntimeHooks,
  AgentRuntimeSnapshot,
  BeforeToolControl,
  ExtensionCommand,
  MessageBuilderContribution,
  SessionExtension,
} from '@loomdesk/engine-agents'
export {
  aggregateDecision,
  createLinkFollower,
  createPathJudge,
  decidePathAccess,
  decideToolAccess,
  explainDecision,
  findFileTargets,
  findFolderTarget,
  mergeRuleLayers,
  narrowScopeForProfile,
  openPaths,
  parsePathPattern,
  parsePathRules,
  quickScope,
  resolveRealPath,
} from './access/index.ts'
export type { AccessAction, AccessKind, PathDecision, PathRule, PathScope, ScopeRoot } from './access/index.ts'
export {
  AgentConfigError,
  AgentPlaces,
  buildConfiguredAgentToolDescriptors,
  createConfiguredAgentTool,
  createSpawnAgentTool,
  delegationDeclaration,
  describeConfiguredAgent,
  ModelFailures,
  narrowToProfile,
  parseConfiguredAgentConfig,
  resolveAgentModel,
  runOnModels,
  SpawnInput,
  SUB_AGENT_RULE,
  writeEndReason,
} from './agents/index.ts'
export type { ChosenModel, ConfiguredAgentConfig, WantedModel } from './agents/index.ts'
export {
  AUTOMATION_EVENT_CAUSES_ATTRIBUTE,
  AUTOMATION_EVENT_GIT_HEAD_CHANGED,
  AUTOMATION_EVENT_ORIGIN_ATTRIBUTE,
  AUTOMATION_EVENT_RUN_FINISHED,
  AUTOMATION_EVENT_WORKSPACE_FILES_CHANGED,
  AutomationEventCatalog,
  BUILT_IN_AUTOMATION_EVENT_TYPES,
  CronEventIngress,
  AutomationStoppedError,
  AutomationUnreachedError,
  buildNotesSystemPromptSection,
  createBackgroundJobTargetAdapter,
  createMaintenanceTargetAdapter,
  createNotificationTargetAdapter,
  CronReconciler,
  CronService,
  CronWatcher,
  deleteCronRunReport,
  describeTriggerEvent,
  fromWallClock,
  getLocalTimezone,
  getNextCronTime,
  MaintenanceServiceRegistry,
  readCronRunReport,
  readScheduleOwner,
  readSchedulePermissions,
  readScheduleTarget,
  readWorkflowTarget,
  registerEngineMaintenanceServices,
  resolveCronSpecsDir,
  runToExecution,
  ScheduleBook,
  ScheduleRevisionConflict,
  slugifyCronSpecName,
  specToSchedule,
  SqliteCronStore,
  UNATTENDED_INSTRUCTIONS,
  UnknownAutomationEventTypeError,
  validateCronPattern,
  validateTimezone,
  writeCronRunReport,
} from './automations/index.ts'
export type {
  AutomationEvent,
  AutomationEventDescriptor,
  AutomationRunContext,
  AutomationRuntimeHandlers,
  AutomationWork,
  CronClaim,
  CronEventLogRecord,
  CronExtensionKind,
  CronMode,
  CronRunRecord,
  CronRunStatus,
  CronSpec,
  CronSpecRecord,
  CronSpecsLocation,
  ExecutionStatus,
  HubScheduleInput,
  IngestedEvent,
  NewCronRun,
  RunReportData,
  RunToolCall,
  RunUsage,
  Schedule,
  ScheduledRunGuards,
  ScheduleExecution,
  SchedulePermissions,
  ScheduleStats,
  SuppressedFire,
  UpcomingRun,
} from './automations/index.ts'
export {
  CheckpointError,
  Checkpoints,
  createCheckpointExtension,
  createCoreSessionSnapshot,
  deriveRewindEffects,
  InMemoryRewindJournal,
  nextRewindState,
  readCheckpointMetadata,
  readCheckpointSnapshot,
  readSessionCheckpointHistory,
} from './checkpoints/index.ts'
export type { KeptState, RewindJournal, RewindPreview } from './checkpoints/index.ts'
export { CompactionStore } from './extensions/context/index.ts'
export {
  createProviderContinuityModel,
  resumeConversation,
  SessionContinuityOrchestrator,
  SessionContinuityStore,
} from './extensions/continuity/index.ts'
export {
  artifactReferences,
  AttachmentStore,
  AttachmentUploads,
  containsArtifactReference,
  createEvidenceRecorder,
  type EvidenceFile,
  type EvidenceRecorder,
  findExtension,
  isText,
  readTextSlice,
  createTextRedactor,
  redactBackgroundText,
  rewriteArtifactReferences,
  sanitizeVerificationText,
  sanitizeVerificationUrl,
  searchText,
  SessionFiles,
  type ToolArtifact,
  ToolArtifactStore,
  verificationRunId,
  writeVerificationArtifact,
} from './artifacts/index.ts'
export {
  captureWorkspaceSnapshot,
  createDiagnosticSnapshot,
  diagnoseSystem,
  diagnoseToolCall,
  exportDiagnosticBundle,
  sanitizeDiagnosticData,
  stableDiagnosticJson,
  type SystemDoctorInput,
} from './diagnostic-snapshot/index.ts'
export { LspDiagnosticsRegistry, readPosition } from './diagnostics/index.ts'
export { createDefaultExecutors, type ExecutorOptions } from './executors/defaultExecutors.ts'
export { FeatureFlagsService } from './feature-flags/index.ts'
export type { FeatureFlagPayload, FeatureFlagsProvider } from './feature-flags/index.ts'
export { decodeText, encodeText, isApproved, resolveConfinedPath, resolveReadableFile } from './files/index.ts'
export {
  buildWorkspaceMetadataWithInfo,
  captureFiles,
  copyIndex,
  GitError,
  type GitRun,
  type GitSetting,
  InMemoryWorkspaceManager,
  INSTALLED_FOLDERS,
  leaveOutInstalled,
  mayHaveRepository,
  needsForeignFilters,
  readExactSettings,
  readFilters,
  runGit,
  snapshotSettings,
  upsertWorkspaceInfo,
} from './git/index.ts'
export { createHookExtension, DeferredHookMessages, HookLifecycle, HookRecursionError } from './hooks/index.ts'
export type { HookPlace, HookTarget, HookTargets } from './hooks/index.ts'
export {
  createAutomationHandlers,
  isRuntimeLifecycleShutdownReason,
  listExecutionEnvironments,
  requireAvailableEnvironment,
  TarvoCore,
  TarvoCoreAutomationController,
  toChatTurnResult,
} from './host/index.ts'
export type {
  ApplicationPrompt,
  LoadedTool,
  SessionConfig,
  StartInput,
  StopOptions,
  TurnEnd,
  TurnInput,
  TurnNotes,
} from './host/index.ts'
export {
  canSwitch,
  CommandCatalogue,
  createSkillsExecutor,
  findFiles,
  findTypedCommand,
  isSameSkill,
  resolveHooksConfigSearchPaths,
  RuleCatalogue,
  toCommandId,
  toggleSkill,
  UserInstructions,
  writeCommandText,
  writeRulesPrompt,
  writeSkillsPrompt,
} from './instructions/index.ts'
export type {
  CommandFile,
  CommandListing,
  FileReading,
  FoundFile,
  Instructions,
  RuleListing,
} from './instructions/index.ts'
export {
  type AgentJob,
  BackgroundJobDispatcher,
  BackgroundJobService,
  BackgroundJobStore,
  backgroundJobSummary,
  buildSshArgv,
  createJobExecutors,
  DiscardBackgroundJobCompletionError,
  isJobActive,
  runOverSsh,
  SshTimeoutError,
  startBackgroundJob,
  validateWorkspaceCwd,
} from './jobs/index.ts'
export type { BackgroundJobRecord, CompletionEvent, ResolveRemoteHost } from './jobs/index.ts'
export {
  authorizeMcpServerOAuth,
  createMcpClientFactory,
  createMcpOutputReadTool,
  createMcpResourceTools,
  createMcpTools,
  findMcpProgram,
  isMcpServerAllowed,
  listMcpServerOAuthStatuses,
  McpManager,
  parseMcpSettings,
  resolveMcpServerRegistrations,
  resolveMcpSettingsPath,
  revokeMcpServerOAuth,
  SessionServers,
  SignInMissingError,
  toMcpSecretKey,
  updateMcpSettingsFile,
} from './mcp/index.ts'
export type { McpClientFactory, McpServerRegistration, McpSettings } from './mcp/index.ts'
export { findRipgrep, isPartOfRepository } from './ripgrep/index.ts'
export { executableCandidates, isExecutableFile, getUserEnvironment, prepareProcessLaunch } from './sandbox/index.ts'
export type { SandboxMode } from './sandbox/index.ts'
export { createGlobExecutor, createReadFilter, createSearchExecutor, withinTime } from './search/index.ts'
export {
  CoreSessionService,
  isCompactionSummary,
  isContextMessage,
  isRequestToAgent,
  opensTurn,
} from './sessions/index.ts'
export { type GlobalSettings, GlobalSettingsFile } from './settings/globalSettings.ts'
export {
  COMMAND_OUTPUT_LIMIT,
  COMMAND_TIMEOUT_MS,
  createRollingCollector,
  createShellExecutor,
  endProcessTree,
  executeShellCommands,
  formatRunCommandQuery,
  listProcessTree,
  prepareCommand,
  resolvePowerShellRuntime,
  runProcess,
  shellIsUnverifiable,
} from './shell/index.ts'
export {
  extractAgentEventMetadata,
  extractSkillNameFromToolInput,
  openTelemetry,
  resolveUsageAgentKey,
  TelemetryLoggerSink,
} from './telemetry/index.ts'
export type { LateToolFamily, SessionToolFamily } from './tool-index/index.ts'
export {
  createBuiltinFamilies,
  createBuiltinToolsList,
  isSkillsToolEnabledForSession,
  resolvePresetFlags,
  validateAuthorizedExternalContribution,
  createDefaultTools,
  declareBuiltinTool,
  filterToolsForConfiguredAgent,
  findToolCatalogEntry,
  getCoreBuiltinToolCatalog,
  getToolIndexMetadata,
  HANDOFF_PREVIOUS_SESSIONS_METADATA_KEY,
  scopeAgentTools,
} from './tools/index.ts'
export { collectStrings, isPrivateNetworkTarget } from './web/index.ts'
export type {
  BackgroundJobInput,
  BrowserExecutors,
  BrowserLoginInput,
  SecretExecutors,
  ToolExecutors,
} from './tools/index.ts'
export type { AskQuestionExecutor, AskQuestionsExecutor, LspExecutor, Question } from './tools/index.ts'
export {
  completeSideQuestionFork,
  createSideQuestionFork,
  createSideQuestionMailboxPublisher,
  createSideQuestionStore,
  describeSideQuestion,
  readSideQuestion,
  readSideQuestionFork,
} from './side-questions/index.ts'
export type { SideQuestionStore, StoredSideQuestionFork } from './side-questions/index.ts'
export { createWebFetchExecutor, isLocalServer, isLocalUrl, sendWebRequest, webLookup } from './web/index.ts'
export { DECLARING_LANGUAGES, findSymbols, getFileIndex, watchIndexedFolders } from './workspace-index/index.ts'
export {
  buildStepPrompt,
  compileWorkflowScript,
  createWorkflowRuntime,
  graphReferences,
  InMemoryWorkflowRegistry,
  listAwaitedWords,
  listSteps,
  meetsCondition,
  readCondition,
  validateStep,
  validateWorkflow,
  waitForRetry,
} from './workflows/index.ts'
export type { StepOutput, WorkflowRunOptions, WorkflowRunResult } from './workflows/index.ts'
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
