export type * from './agent-message.ts'
export type * from './agent-model.ts'
export type * from './provider-message.ts'
