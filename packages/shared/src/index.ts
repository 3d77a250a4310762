export * from './messages/index.ts'
export * from './paths/index.ts'
export * from './tools/index.ts'
