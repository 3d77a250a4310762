// The door of the model gateway.
export type * from './request/index.ts'
