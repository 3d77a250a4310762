export { followModels, reloadModelOptions, useModelOptions } from './modelOptions.ts'
export { providerList } from './providerList.ts'
