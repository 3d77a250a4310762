export { openMentionedFile } from './openMentionedFile.ts'
export { listUnsavedFiles, useUnsavedFiles } from './unsavedFiles.ts'
