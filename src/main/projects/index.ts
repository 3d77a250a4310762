export { openProjectDeletions } from './deletion/openProjectDeletions.ts'
export { openPlanLaunches } from './launch/openPlanLaunches.ts'
export { openProjects } from './openProjects.ts'
