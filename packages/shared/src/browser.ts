// The door for the page: only modules that need no Node.js. The type check refuses others.

export type * from './checkpoints/index.ts'
export * from './context/index.ts'
export * from './errors/index.ts'
export type * from './events/index.ts'
export type * from './hooks/index.ts'
export * from './input/index.ts'
export type * from './instructions/index.ts'
export type * from './jobs/index.ts'
export * from './json/index.ts'
export * from './messages/index.ts'
export * from './model/index.ts'
export type * from './sessions/executionEnvironment.ts'
