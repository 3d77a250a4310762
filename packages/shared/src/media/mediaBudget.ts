/** How much picture data one model request may carry. */
export interface MediaBudget {
  /** The longest base64 text of one image. */
  maxImageEncodedBytes: number
  maxImageDecodedBytes: number
  /** The longest base64 text of all images together. */
  maxTotalMediaBytes: number
  maxImages: number
  /** As `maxImages`, for a request in which one image is large. */
  maxImagesBesideLarge: number
}

/** What one pass over a conversation has admitted so far. */
export interface MediaBudgetState {
  totalEncodedBytes: number
  keptImages: number
  hasLargeImage: boolean
  /** How many images were refused, by reason. */
  omittedImages: Record<string, number>
}

export interface MediaRefusal {
  ok: false
  reason: string
  message: string
}

/** Hosted APIs refuse a whole request for one image above this. They measure the base64 text. */
const DEFAULT_MAX_IMAGE_ENCODED_BYTES = 5 * 1024 * 1024
const DEFAULT_MAX_IMAGE_DECODED_BYTES = 5 * 1024 * 1024
/** Leaves room for the text below the 32 MB that a request may have. */
const DEFAULT_MAX_TOTAL_MEDIA_BYTES = 20 * 1024 * 1024

/** Hosted APIs refuse a whole request with more images, and one with more than a few when one of them is large. */
const DEFAULT_MAX_IMAGES = 100
const DEFAULT_MAX_IMAGES_BESIDE_LARGE = 20
const LARGE_SIDE_PIXELS = 2_000

/** Fills in what a partial budget leaves out. Infinity switches a limit off. */
export function resolveMediaBudget(options: Partial<MediaBudget> = {}): MediaBudget {
  return {
    maxImageEncodedBytes: options.maxImageEncodedBytes ?? DEFAULT_MAX_IMAGE_ENCODED_BYTES,
    maxImageDecodedBytes: options.maxImageDecodedBytes ?? DEFAULT_MAX_IMAGE_DECODED_BYTES,
    maxTotalMediaBytes: options.maxTotalMediaBytes ?? DEFAULT_MAX_TOTAL_MEDIA_BYTES,
    maxImages: options.maxImages ?? DEFAULT_MAX_IMAGES,
    maxImagesBesideLarge: options.maxImagesBesideLarge ?? DEFAULT_MAX_IMAGES_BESIDE_LARGE,
  }
}

export function createMediaBudgetState(): MediaBudgetState {
  return { totalEncodedBytes: 0, keptImages: 0, hasLargeImage: false, omittedImages: {} }
}

/**
 * Charges one image, or answers why it is refused. A refused image costs nothing, so a smaller one may still fit.
 * Offer the newest image first, see `mapNewestFirst`.
 */
export function reserveImageMediaBytes(
  encodedBytes: number,
  decodedBytes: number,
  options: Partial<MediaBudget>,
  state: MediaBudgetState,
  /** In pixels. */
  longestSide = 0,
): MediaRefusal | undefined {
  const budget = resolveMediaBudget(options)
  const isLarge = longestSide > LARGE_SIDE_PIXELS
  const refusal =
    checkImageSize(encodedBytes, decodedBytes, budget) ??
    (state.totalEncodedBytes + encodedBytes > budget.maxTotalMediaBytes
      ? refuse('total_limit', `Image media exceeds the ${budget.maxTotalMediaBytes} byte total media limit`)
      : undefined) ??
    checkImageCount(isLarge, budget, state)
  if (refusal) {
    recordOmittedImage(state, refusal.reason)
    return refusal
  }
  state.totalEncodedBytes += encodedBytes
  state.keptImages += 1
  state.hasLargeImage ||= isLarge
  return undefined
}

export function checkImageSize(
  encodedBytes: number,
  decodedBytes: number,
  limits: Pick<MediaBudget, 'maxImageEncodedBytes' | 'maxImageDecodedBytes'>,
): MediaRefusal | undefined {
  if (encodedBytes > limits.maxImageEncodedBytes) {
    return refuse('encoded_limit', `Image media exceeds the ${limits.maxImageEncodedBytes} byte encoded limit`)
  }
  if (decodedBytes > limits.maxImageDecodedBytes) {
    return refuse('decoded_limit', `Image media exceeds the ${limits.maxImageDecodedBytes} byte decoded limit`)
  }
  return undefined
}

function checkImageCount(isLarge: boolean, budget: MediaBudget, state: MediaBudgetState): MediaRefusal | undefined {
  const { maxImages, maxImagesBesideLarge } = budget
  const limit = state.hasLargeImage ? Math.min(maxImages, maxImagesBesideLarge) : maxImages
  if (state.keptImages >= limit) return refuse('count_limit', `Image media exceeds the limit of ${limit} images`)
  if (!isLarge || state.keptImages < maxImagesBesideLarge) return undefined
  return refuse('dimension_limit', `Image media is too large to go with ${state.keptImages} other images`)
}

export function recordOmittedImage(state: MediaBudgetState, reason: string): void {
  state.omittedImages[reason] = (state.omittedImages[reason] ?? 0) + 1
}

export function refuse(reason: string, message: string): MediaRefusal {
  return { ok: false, reason, message }
}

/**
 * Maps a list from its end, with the results in the list's order. A pass that admits images this way never drops the
 * picture just sent in favour of an old one.
 */
export function mapNewestFirst<Item, Result>(items: readonly Item[], map: (item: Item) => Result): Result[] {
  return items
    .toReversed()
    .map((item) => map(item))
    .toReversed()
}
