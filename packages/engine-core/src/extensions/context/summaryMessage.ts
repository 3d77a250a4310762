import {
  type AttachmentReference,
  createMessageId,
  formatAttachmentContext,
  isRecord,
  type ProviderMessage,
} from '@loomdesk/engine-shared'
import type { FileOperations } from './fileOperations.ts'

/** The message with which the agent's conversation begins anew. */
export function buildSummaryMessage({
  summary,
  fileOps,
  tokensBefore,
  attachments,
}: {
  summary: string
  fileOps: FileOperations
  tokensBefore: number
  /** Of the messages that the summary stands for. */
  attachments?: readonly AttachmentReference[]
}): ProviderMessage {
  const generatedAt = Date.now()
  return {
    id: createMessageId(),
    role: 'user',
    content: `Context summary:\n\n${summary}${formatAttachmentContext(attachments)}`,
    ts: generatedAt,
    metadata: { kind: 'compaction_summary', summary, details: fileOps, tokensBefore, generatedAt },
  }
}

/** The files that a summary's own record names. What is missing or was written wrongly reads as nothing. */
export function readSummarizedFiles({ metadata }: ProviderMessage): FileOperations {
  const details = isRecord(metadata?.details) ? metadata.details : {}
  return { readFiles: toPaths(details.readFiles), modifiedFiles: toPaths(details.modifiedFiles) }
}

function toPaths(value: unknown): string[] {
  if (!Array.isArray(value)) return []
  const texts = value.filter((path) => typeof path === 'string')
  return texts.map((path) => path.trim()).filter((path) => path !== '')
}
