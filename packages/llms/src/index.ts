// The door of the model gateway.
export * from './catalog/index.ts'
export * from './config/index.ts'
export * from './gateway/index.ts'
export * from './oauth/index.ts'
export * from './providers/index.ts'
export type * from './request/index.ts'
