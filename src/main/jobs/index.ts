export { isActive as isJobActive } from './backgroundJob.ts'
export { openJobs } from './openJobs.ts'
