import type {
  LanguageModelV3FilePart,
  LanguageModelV3Message,
  LanguageModelV3Middleware,
  LanguageModelV3Prompt,
  LanguageModelV3ToolResultOutput,
} from '@ai-sdk/provider'
import { isCanonicalBase64Range } from './base64.ts'
import {
  createMediaBudgetState,
  mapNewestFirst,
  type MediaBudgetState,
  reserveImageMediaBytes,
  resolveMediaBudget,
} from './mediaBudget.ts'
import { IMAGE_ATTACHED_PLACEHOLDER, IMAGE_OMITTED_PLACEHOLDER } from './toolResultOutput.ts'

type ContentPart = Extract<LanguageModelV3ToolResultOutput, { type: 'content' }>['value'][number]
type ToolMessage = Extract<LanguageModelV3Message, { role: 'tool' }>

/** For models whose adapter sends a tool's answer as one text: the pictures follow in a message of the user. */
export const splitToolImagesMiddleware: LanguageModelV3Middleware = {
  specificationVersion: 'v3',
  async transformParams({ params }) {
    return { ...params, prompt: rewritePromptToolImages(params.prompt).prompt }
  },
}

export function rewritePromptToolImages(prompt: LanguageModelV3Prompt): {
  prompt: LanguageModelV3Prompt
  mutated: boolean
} {
  const state = createMediaBudgetState()
  let mutated = false
  const messages = mapNewestFirst(prompt, (message) => {
    if (message.role !== 'tool') return [message]
    const { stripped, media } = splitToolMessage(message, state)
    mutated ||= stripped !== message
    return media.length > 0 ? [stripped, { role: 'user' as const, content: media }] : [stripped]
  })
  return { prompt: messages.flat(), mutated }
}

/** Answers the same message when it holds no media. */
function splitToolMessage(
  message: ToolMessage,
  state: MediaBudgetState,
): { stripped: ToolMessage; media: LanguageModelV3FilePart[] } {
  const media: LanguageModelV3FilePart[] = []
  const content = mapNewestFirst(message.content, (part) => {
    const split = part.type === 'tool-result' ? splitContentOutputMedia(part.output, state) : undefined
    if (!split) return part
    media.unshift(...split.media)
    return { ...part, output: split.stripped }
  })
  const hasChanged = content.some((part, index) => part !== message.content[index])
  return { stripped: hasChanged ? { ...message, content } : message, media }
}

/** Parts a tool's answer into one text and its media. Answers nothing when there is only text. */
function splitContentOutputMedia(
  output: LanguageModelV3ToolResultOutput,
  state: MediaBudgetState,
): { stripped: LanguageModelV3ToolResultOutput; media: LanguageModelV3FilePart[] } | undefined {
  if (output.type !== 'content' || output.value.every((part) => part.type === 'text')) return undefined

  const media: LanguageModelV3FilePart[] = []
  const texts = mapNewestFirst(output.value, (part) => {
    if (part.type === 'text') return part.text
    const file = reserveMediaPart(part, state) ? mediaPartToFilePart(part) : undefined
    if (!file) return IMAGE_OMITTED_PLACEHOLDER
    media.unshift(file)
    return IMAGE_ATTACHED_PLACEHOLDER
  })
  return { stripped: { type: 'text', value: texts.join('\n') }, media }
}

function reserveMediaPart(part: ContentPart, state: MediaBudgetState): boolean {
  if ('url' in part) return reserveUnknownUrlMediaBudget(part.url, state)
  return 'data' in part && !reserveImageMediaBytes(part.data.length, 0, {}, state)
}

/** Answers nothing for a part that only its own provider can read. */
function mediaPartToFilePart(part: ContentPart): LanguageModelV3FilePart | undefined {
  const { providerOptions } = part
  switch (part.type) {
    case 'image-data':
      return { type: 'file', data: part.data, mediaType: part.mediaType, providerOptions }
    case 'file-data':
      return { type: 'file', data: part.data, mediaType: part.mediaType, filename: part.filename, providerOptions }
    // An address is handed on as a URL object, since adapters take a text for base64.
    case 'image-url':
      return { type: 'file', data: new URL(part.url), mediaType: 'image/*', providerOptions }
    case 'file-url':
      return { type: 'file', data: new URL(part.url), mediaType: 'application/octet-stream', providerOptions }
    case 'text':
    case 'file-id':
    case 'image-file-id':
    case 'custom':
    default:
      return undefined
  }
}

/** Admits media behind an address. What lies on a server counts as a whole image, since its size is not known. */
function reserveUnknownUrlMediaBudget(url: string, state: MediaBudgetState): boolean {
  if (!URL.canParse(url)) return false
  switch (new URL(url).protocol) {
    case 'data:': {
      const payloadStart = url.indexOf(',') + 1
      const isBase64 =
        payloadStart > 0 &&
        url
          .slice(0, payloadStart - 1)
          .toLowerCase()
          .endsWith(';base64') &&
        isCanonicalBase64Range(url, payloadStart, url.length)
      return isBase64 && !reserveImageMediaBytes(url.length - payloadStart, 0, {}, state)
    }
    case 'http:':
    case 'https:':
      return !reserveImageMediaBytes(resolveMediaBudget().maxImageEncodedBytes, 0, {}, state)
    default:
      return false
  }
}
