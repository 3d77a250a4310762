export * from './generatedCatalog.ts'
export * from './liveCatalog.ts'
export * from './modelInfo.ts'
export * from './tarvoModels.ts'
