export { readFileMention } from './fileMention.ts'
export { openWorkspaceFile } from './useWorkspaceFiles.ts'
