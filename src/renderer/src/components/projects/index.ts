export { readProjectAccessFailure } from './projectFailure.ts'
/** @public */
export { expectProjectResult } from './projectFailure.ts'
export { useProjectPlans } from './projectPlans.ts'
export { updateProject, useProject, useProjects } from './projects.ts'
