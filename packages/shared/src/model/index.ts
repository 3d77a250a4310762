export type * from './modelHandler.ts'
