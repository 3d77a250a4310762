export { createProjectService, type ProjectService } from './projectService.ts'
