export { mergeModelOptions } from './mergeModelOptions.ts'
export type * from './modelHandler.ts'
export type * from './modelInfo.ts'
export type * from './providerConfig.ts'
