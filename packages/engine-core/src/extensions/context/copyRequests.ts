import { rewriteImages, rewriteTexts } from '@loomdesk/engine-agents'
import {
  CHARS_PER_TOKEN,
  createMessageId,
  estimateRequestInputTokens,
  IMAGE_OMITTED_PLACEHOLDER,
  type ProviderMessage,
  TRUNCATE_MARKER_DEFAULT,
  truncateMiddleByChars,
} from '@loomdesk/engine-shared'

/**
 * Copies what the agent has been asked for, to stand behind a summary. The messages themselves keep their place in the
 * transcript, before all that has been done for them. Where there is little room, the longest texts lose their middle.
 */
export function copyRequests(requests: readonly ProviderMessage[], roomTokens: number): ProviderMessage[] {
  const copies = requests.map((message): ProviderMessage => {
    const { id, metadata } = message
    return { ...message, id: createMessageId(), metadata: { copyOf: id, ...metadata, kind: 'compaction_prompt' } }
  })
  const tokens = estimateRequestInputTokens({ messages: copies })
  if (tokens <= roomTokens) return copies

  const withoutImages = rewriteImages(copies, () => IMAGE_OMITTED_PLACEHOLDER)
  const imageTokens = tokens - estimateRequestInputTokens({ messages: withoutImages })
  const hasRoomForImages = imageTokens <= roomTokens / 2
  const shown = hasRoomForImages ? copies : withoutImages
  const lengths: number[] = []
  rewriteTexts(shown, (text) => {
    lengths.push(text.length)
    return text
  })
  const textTokens = hasRoomForImages ? roomTokens - imageTokens : roomTokens
  const maxChars = findLevel(lengths, textTokens * CHARS_PER_TOKEN)
  return rewriteTexts(shown, (text) => truncateMiddleByChars(text, maxChars, TRUNCATE_MARKER_DEFAULT))
}

/** To which length all longer ones have to be cut so that their sum has room. */
function findLevel(lengths: readonly number[], room: number): number {
  let left = room
  for (const [index, length] of lengths.toSorted((a, b) => a - b).entries()) {
    const share = left / (lengths.length - index)
    if (length > share) return Math.floor(share)
    left -= length
  }
  return Infinity
}
