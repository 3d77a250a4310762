export { formatModelPrice } from './formatModelPrice.ts'
export { followModels, reloadModelOptions, useModelOptions } from './modelOptions.ts'
export { nameProvider } from './nameProvider.ts'
export { providerList } from './providerList.ts'
