export { browseFolders, driveOf } from './browseFolders.ts'
export { openFiles } from './openFiles.ts'
