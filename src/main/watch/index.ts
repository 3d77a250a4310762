export { watchFolder } from './watchFolder.ts'
export type { FileChange, WatchListener } from './watchFolder.ts'
