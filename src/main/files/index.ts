export { browseFolders, driveOf } from './browseFolders.ts'
export { buildFileHandlers } from './fileHandlers.ts'
