export { openScheduler } from './openScheduler.ts'
export type { SchedulerControl } from './schedulerControl.ts'
