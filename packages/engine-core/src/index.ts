export * from './access/index.ts'
export * from './sandbox/index.ts'
export * from './shell/index.ts'
export * from './files/index.ts'
