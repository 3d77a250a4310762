export { getPreferredModel } from './preferredModel.ts'
export { getSessionEffort, setSessionEffort } from './sessionEffort.ts'
