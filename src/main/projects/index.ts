export { openProjects } from './openProjects.ts'
