export { openDictation } from './openDictation.ts'
