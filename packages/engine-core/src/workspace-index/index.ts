export { forgetFileIndexes, getFileIndex, watchIndexedFolders } from './fileIndex.ts'
export type { FileIndex } from './fileIndex.ts'
export { DEFAULT_EXCLUDE_DIRS } from './listFiles.ts'
