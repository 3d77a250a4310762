export { openMonitors } from './openMonitors.ts'
