export { openExports } from './openExports.ts'
