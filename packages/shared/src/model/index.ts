export type * from './modelHandler.ts'
export type * from './modelInfo.ts'
export type * from './providerConfig.ts'
