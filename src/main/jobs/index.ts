export { isJobActive } from '@loomdesk/engine-core'
export { openJobs } from './openJobs.ts'
