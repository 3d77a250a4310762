export { artifactReferences, containsArtifactReference, rewriteArtifactReferences } from './artifactReferences.ts'
export { AttachmentStore } from './attachmentStore.ts'
export { AttachmentUploads } from './attachmentUploads.ts'
export { findExtension, isText } from './mediaTypes.ts'
export { createTextRedactor, redactBackgroundText } from './redactBackgroundText.ts'
export { SessionFiles } from './sessionFiles.ts'
export { readTextSlice, searchText } from './storedText.ts'
export { type ArtifactRetention, type ToolArtifact, ToolArtifactStore } from './toolArtifactStore.ts'
export {
  createEvidenceRecorder,
  type EvidenceFile,
  type EvidenceRecorder,
  sanitizeVerificationText,
  sanitizeVerificationUrl,
  verificationRunId,
  writeVerificationArtifact,
} from './verificationEvidence.ts'
