export { describeJob, JobMark } from './JobMark.tsx'
export { isRunning, useSessionJobs } from './sessionJobs.ts'
