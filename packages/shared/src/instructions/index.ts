export type * from './instructionProblem.ts'
