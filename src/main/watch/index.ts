export { watchFolder } from './watchFolder.ts'
