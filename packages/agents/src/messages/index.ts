export { MessageBuilder } from './messageBuilder.ts'
export { getMessageBuilderOptionsFromEnv, parseNonNegativeLimitEnv } from './messageBuilderOptions.ts'
export type { MessageBuilderOptions } from './messageBuilderOptions.ts'
