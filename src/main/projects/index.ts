export { openProjectDeletions } from './deletion/openProjectDeletions.ts'
export type { ProjectRemoval } from './deletion/projectDeletions.ts'
export { openPlanLaunches } from './launch/openPlanLaunches.ts'
export { openProjects } from './openProjects.ts'
