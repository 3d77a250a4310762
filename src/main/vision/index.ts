export { openVision } from './openVision.ts'
