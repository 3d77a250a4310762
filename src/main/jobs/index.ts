export { isJobActive } from '@loomdesk/engine-core/jobs'
export { openJobs } from './openJobs.ts'
