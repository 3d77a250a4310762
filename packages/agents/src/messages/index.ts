export { MessageBuilder } from './messageBuilder.ts'
export type { MessageBuilderOptions } from './messageBuilder.ts'
