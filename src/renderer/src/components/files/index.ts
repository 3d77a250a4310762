export { openMentionedFile } from './openMentionedFile.ts'
export { useUnsavedFiles } from './unsavedFiles.ts'
