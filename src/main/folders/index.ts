export { buildFolderHandlers } from './folderHandlers.ts'
export { FolderStore } from './folderStore.ts'
