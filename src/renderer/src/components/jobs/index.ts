export { isRunning, useSessionJobs } from './sessionJobs.ts'
