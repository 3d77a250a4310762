import type { SessionExtension } from '@loomdesk/engine-agents'
import type { ContentBlock, ProviderMessage } from '@loomdesk/engine-shared'
import { withoutMark } from '@loomdesk/ipc'

const NAME = 'refusal-marks'

/** Keeps the marks from models by which the window translates refusals. They stay in the stored conversation. */
export const refusalMarks: SessionExtension = {
  name: NAME,
  setup(api) {
    /** What has not changed stays the same object, by which the engine knows it again. */
    const written = new WeakMap<ProviderMessage, ProviderMessage>()
    api.registerMessageBuilder({
      name: NAME,
      build: async (messages) =>
        messages.map((message) => {
          const shown = written.get(message) ?? withoutMarks(message)
          written.set(message, shown)
          return shown
        }),
    })
  },
}

function withoutMarks(message: ProviderMessage): ProviderMessage {
  const { content } = message
  if (typeof content === 'string' || !content.some(isMarked)) return message
  return {
    ...message,
    content: content.map((block) => (isMarked(block) ? { ...block, content: withoutMark(block.content) } : block)),
  }
}

function isMarked(block: ContentBlock): block is Extract<ContentBlock, { type: 'tool_result' }> & { content: string } {
  return block.type === 'tool_result' && typeof block.content === 'string' && block.content.includes('⟦i18n:')
}
