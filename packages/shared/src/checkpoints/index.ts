export type * from './checkpoint.ts'
