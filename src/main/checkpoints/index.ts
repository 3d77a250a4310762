export { openCheckpoints } from './openCheckpoints.ts'
