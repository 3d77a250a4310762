export type * from './coreSessionEvent.ts'
export type * from './coreSessionSnapshot.ts'
export type * from './sessionStreamEvent.ts'
