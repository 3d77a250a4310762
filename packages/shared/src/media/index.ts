export { validateAndReserveImageMedia, validateImageMedia } from './imageMedia.ts'
export { createMediaBudgetState, mapNewestFirst, reserveImageMediaBytes, resolveMediaBudget } from './mediaBudget.ts'
export type { MediaBudget, MediaBudgetState } from './mediaBudget.ts'
export { readPictureHead } from './pictureHead.ts'
export { rewritePromptToolImages, splitToolImagesMiddleware } from './promptImages.ts'
export { estimateRequestInputTokens, withoutImageData } from './requestSize.ts'
export {
  IMAGE_OMITTED_PLACEHOLDER,
  isAiSdkContentBlockArray,
  sanitizeDeepStrings,
  toAiSdkToolResultOutput,
} from './toolResultOutput.ts'
