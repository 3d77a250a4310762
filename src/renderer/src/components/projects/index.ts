export { PhaseDot, ProjectIcon } from './ProjectIcon.tsx'
export { expectProjectResult, readProjectAccessFailure } from './projectFailure.ts'
export { namePhase } from './namePhase.ts'
export { plansOf, useProjectPlans } from './projectPlans.ts'
export {
  changeProject,
  createProject,
  deleteProject,
  findProjectsFor,
  isArchived,
  setProjectArchived,
  updateProject,
  useIsBeingDeleted,
  useProject,
  useProjects,
  useProjectsBeingDeleted,
} from './projects.ts'
export { ReadingProblem } from './ReadingProblem.tsx'
export { useHolder, useReservation } from './reservation.ts'
