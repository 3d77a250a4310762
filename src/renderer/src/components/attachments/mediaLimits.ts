// The engine leaves out media beyond these limits without a word, so nothing larger is ever sent.

/** The longest data URL of one image. */
export const MAX_IMAGE_BASE64_BYTES = 5 * 1024 * 1024
/** The most that all data URLs of one message have together. */
export const MAX_TOTAL_MEDIA_BYTES = 8 * 1024 * 1024
/** How large a file can be to stay within the first limit, as people are told it. */
export const MAX_IMAGE_RAW_BYTES = Math.floor((MAX_IMAGE_BASE64_BYTES * 3) / 4)

export const SUPPORTED_IMAGE_TYPES: readonly string[] = ['image/png', 'image/jpeg', 'image/gif', 'image/webp']
