export * from './builtinProviders.ts'
export { BUILTIN_SPECS } from './builtinSpecs.ts'
export type * from './providerSpec.ts'
export * from './registry.ts'
