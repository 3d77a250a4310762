import { readdir } from 'node:fs/promises'
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { isRecord, parseJson } from '@loomdesk/engine-shared'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import {
  type ExternalConversation,
  type ExternalMessage,
  type ImportSource,
  matchesQuery,
  titleFrom,
} from './conversation.ts'
import { readRecordLines } from './recordLines.ts'

export const claudeHome = () => process.env.CLAUDE_CONFIG_DIR || join(homedir(), '.claude')

const SESSION_ID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i

export const isClaudeSessionId = (id: string): boolean => SESSION_ID.test(id)

/** Claude Code conversations whose title or id holds the query, newest first. */
export async function searchClaudeSessions(query?: string, limit = 20): Promise<ImportSource[]> {
  const { listSessions } = await import('@anthropic-ai/claude-agent-sdk')
  const sessions = await listSessions(query ? {} : { limit })
  return sessions
    .map(({ sessionId: id, customTitle, firstPrompt, summary, cwd: projectPath, lastModified }) => {
      const title = customTitle ?? titleFrom(firstPrompt ?? summary)
      return { source: 'claude' as const, id, title, projectPath, updatedAt: new Date(lastModified).toISOString() }
    })
    .filter(({ id, title }) => matchesQuery(query, [id, title]))
    .slice(0, limit)
}

interface Entry {
  parentId: unknown
  message: ExternalMessage | undefined
}

export async function extractClaudeMessages(sessionId: string): Promise<ExternalConversation> {
  const conversation = await readClaudeTranscript(sessionId)
  if (!conversation) throw new Error(`Claude session file not found: ${sessionId}`)
  return conversation
}

/**
 * The conversation as it stands now, also from before it was compacted, without the questions that were taken back. Nothing
 * for a session in which nothing was said yet.
 */
export async function readClaudeTranscript(sessionId: string): Promise<ExternalConversation | undefined> {
  const path = await findTranscript(sessionId)
  if (path === undefined) return undefined
  const entries = new Map<unknown, Entry>()
  let title: string | undefined
  let folder: string | undefined
  let lastId: unknown
  for await (const line of readRecordLines(path)) {
    const entry = parseJson(line)
    if (!isRecord(entry)) continue
    const { type, customTitle, uuid, cwd, isSidechain } = entry
    if (type === 'custom-title' && typeof customTitle === 'string' && customTitle !== '') title = customTitle
    if (typeof uuid !== 'string' || isSidechain === true) continue
    if (typeof cwd === 'string') folder ??= cwd
    entries.set(uuid, { parentId: entry.parentUuid ?? entry.logicalParentUuid, message: readMessage(uuid, entry) })
    lastId = uuid
  }
  const messages = followBack(entries, lastId)
  const firstWords = messages.find(({ role }) => role === 'user')?.content
  return { title: title ?? (firstWords && titleFrom(firstWords)), folder, messages }
}

/** Follows the entries back from the last one, as each names the one before it. So what was taken back is left out. */
function followBack(entries: Map<unknown, Entry>, lastId: unknown): ExternalMessage[] {
  const messages: ExternalMessage[] = []
  for (let id = lastId, entry = entries.get(id); entry; entry = entries.get(id)) {
    if (entry.message) messages.push(entry.message)
    // A damaged file must not lead in a circle.
    entries.delete(id)
    id = entry.parentId
  }
  return messages.toReversed()
}

function readMessage(id: string, entry: Record<string, unknown>): ExternalMessage | undefined {
  const { type: role, message, isMeta, isCompactSummary, timestamp } = entry
  if ((role !== 'user' && role !== 'assistant') || !isRecord(message)) return undefined
  if (isMeta === true || isCompactSummary === true) return undefined
  // Where a request has failed, the program says so in the agent's place.
  if (message.model === '<synthetic>') return undefined
  const parts = Array.isArray(message.content) ? message.content : [{ text: message.content }]
  const content = parts
    .flatMap(readPart)
    .filter((text) => role === 'assistant' || !isFromProgram(text))
    .join('\n')
    .trim()
  return content === '' ? undefined : { id, role, content, at: Date.parse(String(timestamp)) || undefined }
}

function readPart(part: unknown): string[] {
  if (!isRecord(part)) return []
  if (part.type === 'image') return ['[a picture]']
  return typeof part.text === 'string' ? [part.text] : []
}

/** Commands, their output and what an editor adds stand among the person's words. */
function isFromProgram(text: string): boolean {
  return /^\s*(?:<(?:command-|local-command-|bash-|ide_|system-reminder|task-notification)|\[Request interrupted by user)/.test(
    text,
  )
}

async function findTranscript(sessionId: string): Promise<string | undefined> {
  if (!isClaudeSessionId(sessionId)) return undefined
  const projects = join(claudeHome(), 'projects')
  const folders = await readdir(projects).catch((error: unknown) => {
    if (hasErrorCode(error, 'ENOENT')) return []
    throw error
  })
  return folders.map((folder) => join(projects, folder, `${sessionId}.jsonl`)).find((path) => existsSync(path))
}
