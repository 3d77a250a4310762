import { estimateTokens } from '../context/index.ts'
import { isRecord, safeJsonStringify } from '../json/index.ts'
import { resolveMediaBudget } from './mediaBudget.ts'

/** About what the providers charge for the largest picture that they do not shrink. */
const IMAGE_TOKENS = 1_600

/** A message in any form in which it is kept or sent. */
interface SizedMessage {
  role: string
  content: unknown
}

interface MessageSize {
  /** Of its JSON text. */
  characters: number
  images: number
}

/** A message never changes, and a long conversation is asked about again with each request. */
const knownSizes = new WeakMap<SizedMessage, MessageSize>()

/** How many tokens a request will have, from its length. An image counts the same whatever its size. */
export function estimateRequestInputTokens({
  systemPrompt,
  messages,
  tools,
}: {
  systemPrompt?: string
  messages: readonly SizedMessage[]
  tools?: readonly object[]
}): number {
  const commas = Math.max(0, messages.length - 1)
  let characters = safeJsonStringify({ systemPrompt, messages: [], tools }).length + commas
  let images = 0
  for (const message of messages) {
    const size = measureMessage(message)
    characters += size.characters
    images += size.images
  }
  return estimateTokens(characters) + Math.min(images, resolveMediaBudget().maxImages) * IMAGE_TOKENS
}

function measureMessage(message: SizedMessage): MessageSize {
  const known = knownSizes.get(message)
  if (known) return known
  // Ids, times and costs stay here, and in a long conversation they add up.
  const { role, content } = message
  let images = 0
  const text = safeJsonStringify({ role, content: withoutImageData(content, () => (images += 1)) })
  const size = { characters: text.length, images }
  knownSizes.set(message, size)
  return size
}

/** A copy without the data of the images, wherever a message or a tool's answer holds one. */
export function withoutImageData(
  value: unknown,
  onImage: () => void = () => {},
  ancestors: readonly object[] = [],
): unknown {
  if (typeof value !== 'object' || value === null || ancestors.includes(value)) return value
  // Bytes are never sent, but as JSON they would be longer than everything else.
  if (ArrayBuffer.isView(value)) return undefined
  if (isRecord(value) && value.type === 'image' && typeof (value.image ?? value.data) === 'string') {
    onImage()
    return { type: 'image' }
  }
  const inside = [...ancestors, value]
  if (Array.isArray(value)) {
    const items = value.map((item) => withoutImageData(item, onImage, inside))
    return items.some((item, index) => item !== value[index]) ? items : value
  }
  const members = Object.entries(value)
  const kept = members.map(([name, member]) => [name, withoutImageData(member, onImage, inside)] as const)
  return kept.some(([, member], index) => member !== members[index]?.[1]) ? Object.fromEntries(kept) : value
}
