export { MentionedFilesContext } from './mentionedFiles.ts'
export { openMentionedFile } from './openMentionedFile.ts'
