export { listUnwatchedFolders } from './folderWatch.ts'
export { ShownFolders } from './shownFolders.ts'
export { watchFolder } from './watchFolder.ts'
