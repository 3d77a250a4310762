import {
  type AttachmentReference,
  createMessageId,
  formatAttachmentContext,
  isRecord,
  type ProviderMessage,
} from '@loomdesk/engine-shared'
import { isCompactionSummary } from '../../sessions/index.ts'
import type { FileOperations } from './fileOperations.ts'

interface CompactionSummaryMetadata {
  summary: string
  details: FileOperations
  tokensBefore: number
  /** Milliseconds since the epoch. */
  generatedAt: number
}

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

/** Nothing for a message that is no summary. What is missing or was written wrongly reads as nothing. */
export function getCompactionSummaryMetadata(message: ProviderMessage): CompactionSummaryMetadata | undefined {
  const { metadata } = message
  if (!metadata || !isCompactionSummary(message)) return undefined
  const details = isRecord(metadata.details) ? metadata.details : {}
  return {
    summary: typeof metadata.summary === 'string' ? metadata.summary : '',
    details: { readFiles: toPaths(details.readFiles), modifiedFiles: toPaths(details.modifiedFiles) },
    tokensBefore: Number(metadata.tokensBefore) || 0,
    generatedAt: Number(metadata.generatedAt) || 0,
  }
}

function toPaths(value: unknown): string[] {
  if (!Array.isArray(value)) return []
  const texts = value.filter((path) => typeof path === 'string')
  return texts.map((path) => path.trim()).filter((path) => path !== '')
}
