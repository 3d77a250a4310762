export { openPlans } from './openPlans.ts'
export type { PlanStore } from './planStore.ts'
export type { SharedPlan, SharedPlans } from './sharedPlans.ts'
export { type SharedTask, toSharedTasks } from './sharedTasks.ts'
