export type * from './coreSessionEvent.ts'
export type * from './sessionStreamEvent.ts'
