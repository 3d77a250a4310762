export { ModelChoice } from './modelChoice.ts'
