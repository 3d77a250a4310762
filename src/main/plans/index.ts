export { openPlans } from './openPlans.ts'
export type { PlanStore } from './planStore.ts'
