export {
  assertTimestamp,
  createLifecycleMetadata,
  createOwnership,
  type LifecycleRecord,
  type Ownership,
  type ResourceRevision,
  RevisionConflictError,
} from './lifecycleRecord.ts'
