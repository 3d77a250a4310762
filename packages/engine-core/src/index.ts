export * from './access/index.ts'
export * from './shell/index.ts'
