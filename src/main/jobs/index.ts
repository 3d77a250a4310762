export { openJobs } from './openJobs.ts'
