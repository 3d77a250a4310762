export { openConfig } from './openConfig.ts'
