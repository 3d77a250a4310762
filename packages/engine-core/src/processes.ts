// The door for programs of their own, which start faster without the rest of the engine.
export { runProcess } from './shell/runProcess.ts'
