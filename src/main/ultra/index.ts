export { openUltra } from './openUltra.ts'
