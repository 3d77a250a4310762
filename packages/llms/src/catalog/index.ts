export * from './generatedCatalog.ts'
export * from './modelInfo.ts'
