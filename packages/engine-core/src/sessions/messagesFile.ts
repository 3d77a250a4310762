import { readFileSync } from 'node:fs'
import { gunzipSync } from 'node:zlib'
import {
  isRecord,
  type MessageModelInfo,
  parseSquadTaskSubSessionId,
  parseSubSessionId,
  type ProviderMessage,
  safeJsonStringify,
} from '@loomdesk/engine-shared'
import {
  CorruptFileError,
  hasErrorCode,
  readJsonInPlace,
  readJsonPreservingCorrupt,
} from '@loomdesk/engine-shared/storage'
import { toCurrentContent } from './earlierBlocks.ts'

const VERSION = 1

/** Whose transcript a messages file holds. */
interface MessagesFileContext {
  agent: 'lead' | 'subagent' | 'squadmate'
  /** The chat that the agent works for. */
  sessionId: string
  taskType?: 'squad' | 'subagent_task'
}

export function resolveMessagesFileContext(sessionId: string): MessagesFileContext {
  const squadTask = parseSquadTaskSubSessionId(sessionId)
  if (squadTask) return { agent: 'squadmate', sessionId: squadTask.rootSessionId, taskType: 'squad' }
  const subSession = parseSubSessionId(sessionId)
  if (subSession) return { agent: 'subagent', sessionId: subSession.rootSessionId, taskType: 'subagent_task' }
  return { agent: 'lead', sessionId }
}

/**
 * The messages of a file, each with an id that is the same at every reading. None when there is no file. A damaged one is
 * moved aside and raises a `CorruptFileError`; one of a later version is refused and stays.
 */
export function readPersistedMessagesFile(path: string): ProviderMessage[] {
  const reading = readJsonPreservingCorrupt(path, isMessagesFile)
  if (reading.state === 'missing') return readPackedMessages(path)
  if (reading.state === 'corrupt') throw new CorruptFileError(path, reading.preservedPath, reading.error)
  return readMessages(reading.value)
}

/** Like `readPersistedMessagesFile`, but leaves a damaged file in its place and answers nothing for it. */
export function peekPersistedMessagesFile(path: string): ProviderMessage[] | undefined {
  try {
    const reading = readJsonInPlace(path, isMessagesFile)
    if (reading.state === 'missing') return readPackedMessages(path)
    return reading.state === 'read' ? readMessages(reading.value) : undefined
  } catch {
    return undefined
  }
}

/**
 * Reads the messages of a conversation that was packed, as those are that nobody goes on with. A plain file beside the
 * packed one is newer.
 */
function readPackedMessages(path: string): ProviderMessage[] {
  let packed: Buffer
  try {
    packed = readFileSync(`${path}.gz`)
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return []
    throw error
  }
  return readMessages(JSON.parse(gunzipSync(packed).toString()))
}

function readMessages(value: unknown): ProviderMessage[] {
  if (isOfOtherVersion(value)) throw new Error(`Unsupported session messages version: ${String(value['version'])}`)
  const messages = (isRecord(value) ? value['messages'] : value) as ProviderMessage[]
  return messages.map((message, index) => ({
    ...message,
    id: message.id?.trim() ? message.id : `stored_${index}`,
    content: toCurrentContent(message.content) as ProviderMessage['content'],
  }))
}

/** What stands before the messages. Its length depends on the session only. */
export function formatHead(context: MessagesFileContext, updatedAt: Date): string {
  const { agent, sessionId, taskType } = context
  const head = { version: VERSION, updated_at: updatedAt.toISOString(), agent, sessionId, taskType, messages: [] }
  return JSON.stringify(head).slice(0, -']}'.length)
}

/** The messages as they stand in a file, without the brackets of their list. */
export function formatMessages(messages: readonly ProviderMessage[]): string {
  return messages.map((message) => safeJsonStringify(normalizeStoredMessage(message))).join(',')
}

/** What stands behind the messages. */
export function formatTail(systemPrompt: string | undefined): string {
  return systemPrompt ? `],"system_prompt":${JSON.stringify(systemPrompt)}}` : ']}'
}

function isMessagesFile(value: unknown): boolean {
  return Array.isArray(isRecord(value) ? value['messages'] : value) || isOfOtherVersion(value)
}

function isOfOtherVersion(value: unknown): value is Record<string, unknown> {
  return isRecord(value) && value['version'] !== undefined && value['version'] !== VERSION
}

/** Earlier versions kept the model of a message in two keys of their own. */
interface EarlierMessage extends Omit<ProviderMessage, 'modelInfo'> {
  modelInfo?: Partial<MessageModelInfo>
  providerId?: string
  modelId?: string
}

function normalizeStoredMessage(message: EarlierMessage): ProviderMessage {
  const { providerId, modelId, modelInfo, ...rest } = message
  return {
    ...rest,
    id: message.id?.trim() || crypto.randomUUID(),
    modelInfo: normalizeModelInfo(modelInfo, providerId, modelId),
  }
}

/** Answers nothing unless both the model and its provider are known. */
function normalizeModelInfo(
  info?: Partial<MessageModelInfo>,
  providerId?: string,
  modelId?: string,
): MessageModelInfo | undefined {
  const id = info?.id?.trim() || modelId?.trim()
  const provider = info?.provider?.trim() || providerId?.trim()
  const family = info?.family?.trim()
  return id && provider ? { id, provider, ...(family && { family }) } : undefined
}
