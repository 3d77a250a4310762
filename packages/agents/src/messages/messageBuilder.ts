import {
  type ContentBlock,
  normalizeUserInput,
  type ProviderMessage,
  TRUNCATE_MARKER_DEFAULT,
  truncateMiddleByChars,
} from '@loomdesk/engine-shared'
import { truncateAssistantText } from './assistantText.ts'
import { type MessageBuilderOptions, resolveMessageBuilderOptions } from './messageBuilderOptions.ts'
import { rewriteTexts, type TextKind } from './messageTexts.ts'
import { OutdatedReads } from './outdatedReads.ts'
import { applyMediaBudget, retainRecentDesktopScreenshots } from './requestImages.ts'
import { mapUnlessSame, rewriteBlocks } from './rewrite.ts'
import { truncateToTotalTextBudget } from './textBudget.ts'
import { addMissingToolResults } from './toolResultPairing.ts'

/**
 * Makes the conversation that goes to the model from the one that is stored: valid for the model APIs, and within the
 * limits of one request. It changes no message that it is given.
 *
 * Providers keep what they have read of a conversation and charge little for reading it again, up to the first change.
 * So what has been sent once is sent in the same words as long as possible.
 */
export class MessageBuilder {
  readonly #options: Required<MessageBuilderOptions>
  readonly #outdatedReads: OutdatedReads

  constructor(options: MessageBuilderOptions = {}) {
    this.#options = resolveMessageBuilderOptions(options)
    this.#outdatedReads = new OutdatedReads(this.#options)
  }

  buildForApi(messages: ProviderMessage[]): ProviderMessage[] {
    const { maxDesktopScreenshots, mediaBudget, maxTotalTextBytes } = this.#options
    this.#outdatedReads.reindex(messages)

    let request = addMissingToolResults(messages)
    request = mapUnlessSame(request, (message) => rewriteBlocks(message, (block) => this.#replaceOutdatedReads(block)))
    request = rewriteTexts(request, (text, kind) => this.#shapeText(text, kind))
    request = retainRecentDesktopScreenshots(request, maxDesktopScreenshots)
    request = applyMediaBudget(request, mediaBudget)
    return truncateToTotalTextBudget(request, maxTotalTextBytes)
  }

  #replaceOutdatedReads(block: ContentBlock): ContentBlock {
    return block.type === 'tool_result' ? this.#outdatedReads.replaceIn(block) : block
  }

  #shapeText(text: string, kind: TextKind): string {
    switch (kind) {
      case 'user':
        // Taking an envelope apart is slow, and in a long conversation most texts have none.
        return text.includes('<user_') ? normalizeUserInput(text) : text.trim()
      case 'assistant':
        return truncateAssistantText(text, this.#options)
      case 'file':
        return truncateMiddleByChars(text, this.#options.maxFileContentChars, TRUNCATE_MARKER_DEFAULT)
      case 'tool-result':
        return truncateMiddleByChars(text, this.#options.maxToolResultChars, TRUNCATE_MARKER_DEFAULT)
      case 'thinking':
      case 'tool-input':
      default:
        return text
    }
  }
}
