import type { MediaBudget, ProviderMessage } from '@loomdesk/engine-shared'
import { addMissingToolResults } from './toolResultPairing.ts'

export interface MessageBuilderOptions {
  /** The longest text inside a tool result, in characters. */
  maxToolResultChars?: number
  /** The longest attached file, in characters. */
  maxFileContentChars?: number
  /** All text of one request, in bytes. */
  maxTotalTextBytes?: number
  mediaBudget?: Partial<MediaBudget>
  maxAssistantTextChars?: number
  /** Above this length, an answer is looked through for tool calls that a model wrote as text again and again. */
  maxAssistantToolMarkupChars?: number
  /** How much outdated file content is replaced at once, see `OutdatedReads`. Infinity leaves all of it. */
  minOutdatedRewriteBytes?: number
  maxDesktopScreenshots?: number
}

/** Makes the conversation that goes to the model from the one that is stored. It changes no message that it is given. */
export class MessageBuilder {
  constructor(_options: MessageBuilderOptions = {}) {}

  buildForApi(messages: ProviderMessage[]): ProviderMessage[] {
    return addMissingToolResults(messages)
  }
}
