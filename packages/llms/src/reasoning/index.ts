export { buildRequestMessages } from './requestMessages.ts'
export * from './routingMetadata.ts'
