export type * from './backgroundJob.ts'
