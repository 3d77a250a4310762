export type * from './agentMessage.ts'
export type * from './agentModel.ts'
export type * from './providerMessage.ts'
