export { PlanLink } from './PlanLink.tsx'
export { setGoal } from './setGoal.ts'
