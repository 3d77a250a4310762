export { folderList, useFolders } from './folders.ts'
export { folderNameOf, samePath } from './paths.ts'
