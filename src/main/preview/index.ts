export { openPreview } from './openPreview.ts'
export {
  classifyPreviewPath,
  classifyPreviewUrl,
  isDocumentPreviewPath,
  PreviewPolicyError,
  readPreviewBytes,
  resolvePreviewDirectory,
  resolvePreviewPath,
} from './previewPolicy.ts'
export { PreviewReadinessError } from './previewService.ts'
