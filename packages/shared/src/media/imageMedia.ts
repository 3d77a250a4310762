import { isCanonicalBase64Range, parseBase64DataUrlRange } from './base64.ts'
import {
  checkImageSize,
  type MediaBudget,
  type MediaBudgetState,
  type MediaRefusal,
  recordOmittedImage,
  refuse,
  reserveImageMediaBytes,
  resolveMediaBudget,
} from './mediaBudget.ts'

export interface ValidatedImage {
  ok: true
  /** The payload alone, without the head of a data URL. */
  base64: string
  mediaType: string
  encodedBytes: number
  decodedBytes: number
}

/** How the base64 text of the usual formats begins. */
const SIGNATURES = [
  ['iVBORw0KGgo', 'image/png'],
  ['/9j/', 'image/jpeg'],
  ['R0lGOD', 'image/gif'],
  ['UklGR', 'image/webp'],
] as const

/** Admits an image to a request, or answers why not. */
export function validateAndReserveImageMedia(
  mediaType: string,
  data: string,
  options: Partial<MediaBudget>,
  state: MediaBudgetState,
): ValidatedImage | MediaRefusal {
  const budget = resolveMediaBudget(options)
  const image = validateImageMedia(mediaType, data, {
    maxEncodedBytes: budget.maxImageEncodedBytes,
    maxDecodedBytes: budget.maxImageDecodedBytes,
  })
  if (!image.ok) {
    recordOmittedImage(state, image.reason)
    return image
  }
  return reserveImageMediaBytes(image.encodedBytes, image.decodedBytes, budget, state) ?? image
}

/** Checks an image that comes as bare base64 or as a data URL. */
export function validateImageMedia(
  mediaType: string,
  data: string,
  limits: { maxEncodedBytes: number; maxDecodedBytes: number },
): ValidatedImage | MediaRefusal {
  const url = parseBase64DataUrlRange(data, 0, data.length)
  const start = url?.base64Start ?? 0
  const encodedBytes = data.length - start
  const padding = data.endsWith('==') ? 2 : data.endsWith('=') ? 1 : 0
  const decodedBytes = (encodedBytes / 4) * 3 - padding
  // Sizes first: a payload that is too large is not read through.
  const refusal = checkImageSize(encodedBytes, decodedBytes, {
    maxImageEncodedBytes: limits.maxEncodedBytes,
    maxImageDecodedBytes: limits.maxDecodedBytes,
  })
  if (refusal) return refusal
  if (encodedBytes === 0 || !isCanonicalBase64Range(data, start, data.length)) {
    return refuse('invalid_base64', 'Image media is not valid base64')
  }

  // The picture itself knows best: the APIs refuse a request whose media type is not that of the data.
  const signature = SIGNATURES.find(([text]) => data.startsWith(text, start))
  const type = signature?.[1] ?? url?.mediaType ?? mediaType.toLowerCase()
  if (!type.startsWith('image/')) return refuse('invalid_media_type', `Image media has the type "${type}"`)
  return { ok: true, base64: data.slice(start), mediaType: type, encodedBytes, decodedBytes }
}
