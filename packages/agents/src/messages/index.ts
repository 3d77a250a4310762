export { MessageBuilder } from './messageBuilder.ts'
export { getMessageBuilderOptionsFromEnv } from './messageBuilderOptions.ts'
export { rewriteImages } from './requestImages.ts'
export type { MessageBuilderOptions } from './messageBuilderOptions.ts'
