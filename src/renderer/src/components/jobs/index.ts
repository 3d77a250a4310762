export { describeJob, JobMark } from './JobMark.tsx'
export { MonitorMark, monitorSourceLabel } from './MonitorRow.tsx'
export { isRunning, sessionJobs, useSessionJobs } from './sessionJobs.ts'
