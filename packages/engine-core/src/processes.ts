// The door for programs of their own, which start faster without the rest of the engine.
export { JobLogWriter } from './jobs/jobLog.ts'
export { runProcess } from './shell/runProcess.ts'
