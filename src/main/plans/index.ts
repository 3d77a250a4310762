export { openPlans } from './openPlans.ts'
