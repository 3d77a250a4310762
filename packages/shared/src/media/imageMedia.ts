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
import { readPictureHead } from './pictureHead.ts'

/** A whole page of a browser can be longer, and the APIs then refuse the request. */
const MAX_SIDE_PIXELS = 8_000

export interface ValidatedImage {
  ok: true
  /** The payload alone, without the head of a data URL. */
  base64: string
  mediaType: string
  encodedBytes: number
  decodedBytes: number
  /** In pixels. */
  longestSide?: number
}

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
  const { encodedBytes, decodedBytes, longestSide } = image
  return reserveImageMediaBytes(encodedBytes, decodedBytes, budget, state, longestSide) ?? image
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

  const type = url?.mediaType ?? mediaType.toLowerCase()
  if (!type.startsWith('image/')) return refuse('invalid_media_type', `Image media has the type "${type}"`)
  // The picture itself knows best: the APIs refuse a request whose media type is not that of the data, and one with any
  // other format, such as SVG or BMP.
  const head = readPictureHead(data, start)
  if (!head) return refuse('unsupported_format', 'Image media is no PNG, JPEG, GIF or WebP picture')
  if (head.longestSide !== undefined && head.longestSide > MAX_SIDE_PIXELS) {
    return refuse('dimension_limit', `Image media is longer than ${MAX_SIDE_PIXELS} pixels`)
  }
  return { ok: true, base64: data.slice(start), encodedBytes, decodedBytes, ...head }
}
