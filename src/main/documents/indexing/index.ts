export { describeIndexes } from './describeIndexes.ts'
export { indexLibrary } from './indexLibrary.ts'
