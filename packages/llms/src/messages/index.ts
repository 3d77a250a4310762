export * from './reasoningMetadata.ts'
export * from './toAiSdkMessages.ts'
export * from './wireToolName.ts'
