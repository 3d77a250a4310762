export { runningProgramsOf } from './runningPrograms.ts'
export { useHasTerminals } from './sessionTerminals.ts'
