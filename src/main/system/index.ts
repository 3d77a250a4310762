export { openSystem } from './openSystem.ts'
