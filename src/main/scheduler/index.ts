export { openScheduler } from './openScheduler.ts'
