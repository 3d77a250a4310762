export type * from './hookRun.ts'
