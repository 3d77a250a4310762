import type { JSONValue, LanguageModelV3ToolResultOutput } from '@ai-sdk/provider'
import { isRecord } from '../json/index.ts'
import type { ImageBlock, TextBlock } from '../messages/index.ts'
import { validateAndReserveImageMedia, type ValidatedImage } from './imageMedia.ts'
import { createMediaBudgetState, mapNewestFirst, type MediaBudgetState } from './mediaBudget.ts'

type ContentOutput = Extract<LanguageModelV3ToolResultOutput, { type: 'content' }>
type ContentPart = ContentOutput['value'][number]

/** Stands where an image was that the request could not carry. */
export const IMAGE_OMITTED_PLACEHOLDER = '[Image omitted: too large, or not a readable image]'
/** Stands in a tool's answer for an image that follows behind it. */
export const IMAGE_ATTACHED_PLACEHOLDER = '[Image attached]'
/** APIs refuse a failure that says nothing. */
const UNEXPLAINED_FAILURE = 'The tool failed without saying why.'

/**
 * Writes what a tool returned in the form of the language model interface. Its images become images wherever they stand
 * in the output; those of a failed tool are left out.
 *
 * Calls that share a state share one limit for all images: convert the newest result first.
 */
export function toAiSdkToolResultOutput(
  output: unknown,
  isError = false,
  mediaState = createMediaBudgetState(),
): LanguageModelV3ToolResultOutput {
  if (typeof output === 'string') return textOutput(output, isError)
  if (!isError && isAiSdkContentBlockArray(output)) {
    // APIs refuse a blank text beside other parts.
    const blocks = output.filter((block) => block.type === 'image' || block.text.trim() !== '')
    if (blocks.length === 0) return textOutput('', isError)
    return {
      type: 'content',
      value: mapNewestFirst(blocks, (block) =>
        block.type === 'image' ? toImageDataPart(block, mediaState) : textPart(block.text),
      ),
    }
  }
  // `undefined` and functions have no JSON form.
  if (!['object', 'number', 'boolean'].includes(typeof output)) return textOutput(String(output), isError)

  const images: ValidatedImage[] = []
  const stripped = stripImagesFromOutput(output, (mediaType, data) => {
    if (isError) return IMAGE_OMITTED_PLACEHOLDER
    const image = validateAndReserveImageMedia(mediaType, data, {}, mediaState)
    if (!image.ok) return IMAGE_OMITTED_PLACEHOLDER
    images.unshift(image)
    return IMAGE_ATTACHED_PLACEHOLDER
  })
  const value = sanitizeDeepStrings(stripped) as JSONValue
  if (images.length === 0) return { type: isError ? 'error-json' : 'json', value }
  return {
    type: 'content',
    value: [textPart(typeof value === 'string' ? value : JSON.stringify(value)), ...images.map(imageDataPart)],
  }
}

/** Whether a list holds nothing but text and image blocks. */
export function isAiSdkContentBlockArray(value: unknown): value is (TextBlock | ImageBlock)[] {
  return Array.isArray(value) && value.length > 0 && value.every(isContentBlock)
}

function toImageDataPart(image: Pick<ImageBlock, 'data' | 'mediaType'>, state: MediaBudgetState): ContentPart {
  const validated = validateAndReserveImageMedia(image.mediaType, image.data, {}, state)
  return validated.ok ? imageDataPart(validated) : textPart(IMAGE_OMITTED_PLACEHOLDER)
}

/** Makes every text in a value valid Unicode. Half a surrogate pair makes some APIs refuse the whole request. */
export function sanitizeDeepStrings(value: unknown): unknown {
  // Nearly all values are valid, and a long conversation has many.
  if (isDeepWellFormed(value)) return value
  if (typeof value === 'string') return value.toWellFormed()
  if (Array.isArray(value)) return value.map(sanitizeDeepStrings)
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [key.toWellFormed(), sanitizeDeepStrings(member)]),
  )
}

function isDeepWellFormed(value: unknown): boolean {
  if (typeof value === 'string') return value.isWellFormed()
  if (Array.isArray(value)) return value.every(isDeepWellFormed)
  if (!isRecord(value)) return true
  return Object.keys(value).every((key) => key.isWellFormed() && isDeepWellFormed(value[key]))
}

/** Puts a text in the place of every image, at any depth. What holds no image is answered as it came. */
function stripImagesFromOutput(value: unknown, replace: (mediaType: string, data: string) => string): unknown {
  if (Array.isArray(value)) {
    const items = mapNewestFirst(value, (item) => stripImagesFromOutput(item, replace))
    return items.some((item, index) => item !== value[index]) ? items : value
  }
  if (!isRecord(value)) return value

  // Tools of the MCP kind write `mimeType`.
  const mediaType = value.mediaType ?? value.mimeType
  if (value.type === 'image' && typeof value.data === 'string' && typeof mediaType === 'string') {
    return replace(mediaType, value.data)
  }
  const members = Object.values(value)
  const stripped = stripImagesFromOutput(members, replace)
  if (!Array.isArray(stripped) || stripped === members) return value
  return Object.fromEntries(Object.keys(value).map((key, index) => [key, stripped[index]]))
}

function isContentBlock(value: unknown): boolean {
  if (!isRecord(value)) return false
  if (value.type === 'text') return typeof value.text === 'string'
  return value.type === 'image' && typeof value.data === 'string' && typeof value.mediaType === 'string'
}

function textOutput(text: string, isError: boolean): LanguageModelV3ToolResultOutput {
  if (isError) return { type: 'error-text', value: text.trim() === '' ? UNEXPLAINED_FAILURE : text.toWellFormed() }
  return { type: 'text', value: text.toWellFormed() }
}

function textPart(text: string): TextBlock {
  return { type: 'text', text: text.toWellFormed() }
}

function imageDataPart(image: ValidatedImage): ContentPart {
  return { type: 'image-data', data: image.base64, mediaType: image.mediaType }
}
