export { copyNewFile } from './copyNewFile.ts'
export {
  CorruptFileError,
  findPreservedFile,
  type JsonReading,
  onDamagedFile,
  openIfPresent,
  preserveCorruptFile,
  readJsonInPlace,
  readJsonPreservingCorrupt,
  tellDamagedFile,
} from './corruptFile.ts'
export {
  createFlushedFile,
  permissionBits,
  removeQuietly,
  renameOver,
  syncDirectory,
  sleepSync,
  temporaryPath,
  writeAllSync,
} from './durable.ts'
export { hasErrorCode } from './errorCode.ts'
export { readFileStamp } from './fileStamp.ts'
export { type FileLockOptions, FileLockTimeoutError, withFileLock, withFileLockSync } from './fileLock.ts'
export { removeHalfWrittenFiles } from './halfWritten.ts'
export {
  AtomicWriteDurabilityError,
  createDurableDirectory,
  type JsonCorruption,
  readJsonFile,
  writeFileAtomic,
  type WriteFileOptions,
  writeJsonAtomic,
} from './jsonFile.ts'
export { lstatIfPresent } from './lstatIfPresent.ts'
export {
  getCurrentProcessIdentity,
  getProcessStartIdentity,
  isLegacyProcessOwnerAlive,
  isProcessOwnerAlive,
  type LegacyProcessOwner,
  processExists,
  type ProcessOwner,
  readLinuxStat,
} from './processIdentity.ts'
export { type FileDamage, NewerFileError, refuseNewerFile, StoredFile } from './storedFile.ts'
export { withTemporaryFolder } from './temporaryFolder.ts'
export { writeFileAtomicPreservingMode } from './userFile.ts'
