export * from './messages/index.ts'
export * from './model/index.ts'
export * from './paths/index.ts'
export * from './tools/index.ts'
