export { MentionedFilesContext } from './mentionedFiles.ts'
export { openMentionedFile } from './openMentionedFile.ts'
export { useUnsavedFiles } from './useUnsavedFiles.ts'
