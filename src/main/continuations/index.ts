export { openContinuations } from './openContinuations.ts'
