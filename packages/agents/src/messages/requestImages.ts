import {
  type ContentBlock,
  createMediaBudgetState,
  IMAGE_OMITTED_PLACEHOLDER,
  isRecord,
  type MediaBudget,
  type MediaBudgetState,
  type ProviderMessage,
  readPictureHead,
  reserveImageMediaBytes,
  resolveMediaBudget,
  type TextBlock,
  validateAndReserveImageMedia,
} from '@loomdesk/engine-shared'
import { mapUnlessSame, rewriteBlocks, rewriteDeep, withField } from './rewrite.ts'

/** An image block, or what a tool returned in the form of one. */
interface ImageLike {
  type: 'image'
  data: unknown
  mediaType?: unknown
  /** As MCP tools write it. */
  mimeType?: unknown
}

/** Answers the image itself, another one, or the text that takes its place. */
type RewriteImage = (image: ImageLike, toolName: string) => ImageLike | string

const SCREENSHOT_OMITTED_TEXT = '[Screenshot left out: a newer one follows]'

/** Above this number of images, old ones are left out in groups, so that the prompt cache holds for most requests. */
const MANY_IMAGES = 16
const OMITTED_GROUP_SIZE = 8

/** Puts a text in the place of images that a request cannot carry. The newest are admitted first. */
export function applyMediaBudget(messages: ProviderMessage[], options: Partial<MediaBudget>): ProviderMessage[] {
  const budget = resolveMediaBudget(options)
  if (Object.values(budget).every((limit) => limit === Infinity)) return messages

  const { count, admissible } = countImages(messages, budget)
  if (count === 0) return messages
  const state = createMediaBudgetState()
  let position = 0
  return rewriteImages(messages, (image) => {
    position += 1
    return position > admissible ? IMAGE_OMITTED_PLACEHOLDER : limitImageContent(image, budget, state)
  })
}

/** An agent that works on the desktop looks at it after every step. What it looked like long ago helps nobody. */
export function retainRecentDesktopScreenshots(messages: ProviderMessage[], maxScreenshots: number): ProviderMessage[] {
  let kept = 0
  return rewriteImages(messages, (image, toolName) => {
    if (!toolName.startsWith('desktop_')) return image
    kept += 1
    return kept > maxScreenshots ? SCREENSHOT_OMITTED_TEXT : image
  })
}

/** How many images there are, and how many of the newest may be admitted: all, unless many do not fit together. */
function countImages(messages: ProviderMessage[], budget: MediaBudget): { count: number; admissible: number } {
  const state = createMediaBudgetState()
  let count = 0
  let fitting = 0
  rewriteImages(messages, (image) => {
    const data = typeof image.data === 'string' ? image.data : ''
    const refusal = reserveImageMediaBytes(data.length, 0, budget, state, readPictureHead(data)?.longestSide)
    const isTooMuch = refusal?.reason === 'total_limit' || refusal?.reason === 'count_limit'
    count += 1
    if (!isTooMuch && fitting === count - 1) fitting = count
    return image
  })
  if (fitting === count || count <= MANY_IMAGES) return { count, admissible: count }
  const omitted = Math.ceil((count - fitting) / OMITTED_GROUP_SIZE) * OMITTED_GROUP_SIZE
  return { count, admissible: Math.max(1, count - omitted) }
}

function limitImageContent(image: ImageLike, budget: MediaBudget, state: MediaBudgetState): ImageLike | string {
  const mediaType = image.mediaType ?? image.mimeType
  if (typeof image.data !== 'string' || typeof mediaType !== 'string') return IMAGE_OMITTED_PLACEHOLDER
  const valid = validateAndReserveImageMedia(mediaType, image.data, budget, state)
  if (!valid.ok) return IMAGE_OMITTED_PLACEHOLDER
  return withField(withField(image, 'data', valid.base64), 'mediaType', valid.mediaType)
}

/** Visits the images of the conversation and of its tool results, the newest first. */
export function rewriteImages(messages: ProviderMessage[], rewrite: RewriteImage): ProviderMessage[] {
  const rewriteBlock = (block: ContentBlock): ContentBlock => {
    if (block.type === 'image') return toBlock(rewrite(block, '')) as ContentBlock
    if (block.type !== 'tool_result' || typeof block.content === 'string') return block
    const { name = '', content } = block
    const entries = mapUnlessSame(content, (entry) => {
      if (isImageContentLike(entry)) return toBlock(rewrite(entry, name))
      // Inside a tool's own records, the text stands alone.
      return rewriteDeep(entry, (member) => (isImageContentLike(member) ? rewrite(member, name) : undefined))
    })
    return withField(block, 'content', entries)
  }
  return mapUnlessSame(messages, (message) => rewriteBlocks(message, rewriteBlock))
}

function toBlock(image: ImageLike | string): ImageLike | TextBlock {
  return typeof image === 'string' ? { type: 'text', text: image } : image
}

function isImageContentLike(value: unknown): value is ImageLike {
  return isRecord(value) && value.type === 'image' && 'data' in value
}
