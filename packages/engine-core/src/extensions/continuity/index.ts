export { attachContinuity } from './continuityMessage.ts'
export { SessionContinuityOrchestrator } from './sessionContinuity.ts'
export { SessionContinuityStore } from './sessionContinuityStore.ts'
