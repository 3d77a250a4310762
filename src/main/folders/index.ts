export { FolderStore } from './folderStore.ts'
export { openFolders } from './openFolders.ts'
