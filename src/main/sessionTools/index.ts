export { openSessionTools } from './openSessionTools.ts'
