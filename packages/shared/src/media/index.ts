export { validateAndReserveImageMedia, validateImageMedia } from './imageMedia.ts'
export type { ValidatedImage } from './imageMedia.ts'
export { createMediaBudgetState, mapNewestFirst, reserveImageMediaBytes, resolveMediaBudget } from './mediaBudget.ts'
export type { MediaBudget, MediaBudgetState, MediaRefusal } from './mediaBudget.ts'
export { rewritePromptToolImages, splitToolImagesMiddleware } from './promptImages.ts'
export {
  IMAGE_OMITTED_PLACEHOLDER,
  isAiSdkContentBlockArray,
  sanitizeDeepStrings,
  toAiSdkToolResultOutput,
} from './toolResultOutput.ts'
