export { attachContinuity } from './continuityMessage.ts'
export { createProviderContinuityModel } from './continuityModel.ts'
export { resumeConversation, SessionContinuityOrchestrator } from './sessionContinuity.ts'
export { SessionContinuityStore } from './sessionContinuityStore.ts'
