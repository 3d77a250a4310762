export type * from './sessionStreamEvent.ts'
