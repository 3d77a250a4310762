import type { SessionPrepareTurnInput } from '@loomdesk/engine-agents'
import {
  type AttachmentReference,
  type ContentBlock,
  type ContextBudgets,
  type EngineLogger,
  leveledLog,
  listAttachments,
  type ProviderConfig,
  type ProviderMessage,
} from '@loomdesk/engine-shared'
import type { DividedConversation } from './divideConversation.ts'
import { extractFileOps, extractRecentFilePaths, type FileOperations } from './fileOperations.ts'
import { buildFileReinjectionMessage, extractKeepOpenFiles } from './fileReinjection.ts'
import { generateSummaryWithRecovery, resolveSummarizerConfig, type SummarizerConfig } from './summaryGeneration.ts'
import { buildSummaryMessage } from './summaryMessage.ts'
import { assessSummaryQuality } from './summaryQuality.ts'
import { buildStrictSummaryRequest, buildSummaryRequest, renderConversation } from './summaryRequest.ts'

export interface FoldingOptions {
  /** What relative paths refer to. */
  cwd: string
  summarizer?: SummarizerConfig
  /** Whether the session may read the file without asking a person. */
  mayRead: (path: string) => boolean
  /** Fails for what is no text, or is gone. */
  loadFileContent: (path: string) => Promise<string>
  logger?: EngineLogger
}

const MAX_RECENT_FILES = 8
const MAX_ATTACHMENTS = 100

/** The conversation with a summary in place of its older part, and the files of that part as they are now. */
export async function foldMessages(
  turn: Pick<SessionPrepareTurnInput, 'abortSignal' | 'connection' | 'countUsage' | 'prepareSummaryMessages'>,
  { folded, kept }: DividedConversation,
  options: FoldingOptions & { budgets: ContextBudgets; tokensBefore: number },
): Promise<ProviderMessage[]> {
  const { cwd, summarizer, mayRead, loadFileContent, logger, budgets, tokensBefore } = options
  const { abortSignal, connection, countUsage: onUsage, prepareSummaryMessages } = turn
  const fileOps = extractFileOps(folded, cwd)
  const resolved = resolveSummarizerConfig({
    summarizer,
    maxOutputTokens: budgets.summaryMaxOutputTokens,
    activeProviderConfig: connection,
  })
  const summary = await summarize({
    providerConfig: { ...resolved, abortSignal },
    messagesToFold: (await prepareSummaryMessages?.([...folded], abortSignal)) ?? folded,
    fileOps,
    logger,
    onUsage,
  })

  const recent = extractRecentFilePaths(folded, cwd)
  const named = extractKeepOpenFiles(summary, [...recent, ...fileOps.modifiedFiles, ...fileOps.readFiles])
  // The messages that stay verbatim mention these files already.
  const known = new Set(extractFileOps(kept, cwd).readFiles)
  const paths = new Set([...named, ...recent.slice(0, MAX_RECENT_FILES)])
  const files = await buildFileReinjectionMessage({
    paths: [...paths].filter((path) => !known.has(path) && mayRead(path)),
    budgetTokens: budgets.fileReinjectionTokens,
    loadFileContent,
    logger,
  })
  const attachments = findAttachments(folded)
  return [buildSummaryMessage({ summary, fileOps, tokensBefore, attachments }), ...(files ? [files] : []), ...kept]
}

/** What people have sent along, the newest last. */
function findAttachments(messages: readonly ProviderMessage[]): AttachmentReference[] {
  const found = messages
    .filter(({ role }) => role === 'user')
    .flatMap(({ content }) => (typeof content === 'string' ? [content] : content.flatMap(toText)))
    .flatMap(listAttachments)
  const byId = new Map(found.map((attachment) => [attachment.attachmentId, attachment]))
  return [...byId.values()].slice(-MAX_ATTACHMENTS)
}

function toText(block: ContentBlock): string[] {
  return block.type === 'text' ? [block.text] : []
}

interface SummaryInput extends Pick<Parameters<typeof generateSummaryWithRecovery>[0], 'logger' | 'onUsage'> {
  providerConfig: ProviderConfig
  messagesToFold: readonly ProviderMessage[]
  fileOps: FileOperations
}

/** A model that does not do what it is asked gets one more, stricter request. */
async function summarize({ fileOps, ...input }: SummaryInput): Promise<string> {
  const requests = [
    (messages: readonly ProviderMessage[]) => buildSummaryRequest(messages, fileOps),
    (messages: readonly ProviderMessage[]) =>
      buildStrictSummaryRequest({ fileOps, conversationText: renderConversation(messages) }),
  ]
  let fault: string | undefined
  for (const buildRequest of requests) {
    // The second is made only when the first was of no use.
    // oxlint-disable-next-line no-await-in-loop
    const summary = await generateSummaryWithRecovery({ ...input, buildRequest })
    const quality = assessSummaryQuality(summary)
    if (quality.usable) return summary
    fault = quality.reason
    leveledLog(input.logger, 'debug', 'Rejected a compaction summary', { ...quality })
  }
  throw new Error(`The model wrote no usable summary (${fault}).`)
}
