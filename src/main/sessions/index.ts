export { type CleanupClaim, cleanupClaimSchema, endClaim, isAbandoned, takeClaim } from './cleanupClaim.ts'
export { readSessionDeletionJournal } from './deletionJournal.ts'
export { listFolder, readDurableRecord, removeDurableRecord, writeDurableRecord } from './durableRecord.ts'
export { openSessions } from './openSessions.ts'
export { buildSystemPrompt, describeFolder } from './systemPrompt.ts'
export { resolveAgentFolder } from './resolveAgentFolder.ts'
export type { SessionManager } from './sessionManager.ts'
export type { SessionModule, SessionNote } from './sessionModule.ts'
export { projectPreviewPartitionName } from './surfaces/projectPreviews.ts'
export { HOST_EXECUTORS } from './subjectTools.ts'
export { textOf, toReadableMessages } from './transcripts.ts'
export {
  describeSpendLimit,
  hasReachedSpendLimit,
  isActive,
  isAtWork,
  refuseBeyondSpendLimit,
  type BackgroundNotice,
  type SessionRecord,
} from './sessionRecord.ts'
