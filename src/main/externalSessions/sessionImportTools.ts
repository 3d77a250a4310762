/*
 * Lets an agent list conversations held with other coding agents, and turn one of them or a JSON
 * file into a session of this app. An import reads, filters the messages and chooses a folder
 * before it stores anything. Consent comes in two ways: for a file it is asked for before the tool
 * runs, for another program during the run, once the title is known. The new session takes its
 * model, mode and remaining budget from the root session of the caller. The readers of the other
 * programs are loaded on first use.
 */
import { randomUUID } from 'node:crypto'
import { statSync } from 'node:fs'
import { findFileTargets } from '@loomdesk/engine-core/access'
import type { SessionToolFamily } from '@loomdesk/engine-core/tool-index'
import {
  type AgentToolContext,
  createTool,
  findRootSession,
  formatError,
  isPathInside,
  isRecord,
  type ToolDeclaration,
} from '@loomdesk/engine-shared'
import { MAX_TITLE_LENGTH } from '@loomdesk/ipc/constants/title'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { z } from 'zod'
import { type ApprovalGate, confirmStep } from '../approvals/index.ts'
import { refuseBeyondSpendLimit, type SessionManager, type SessionRecord } from '../sessions/index.ts'
import { type ImportSource, PROGRAM_NAMES } from './conversation.ts'
import { extractFileMessages } from './importedFile.ts'
import { toToolResult } from './toolResult.ts'

export interface SessionImportNeeds {
  sessions: SessionManager
  approvals: Pick<ApprovalGate, 'approve' | 'buildSessionScope'>
  /**
   * A function, so that each listing hides the secrets known at that moment.
   */
  listSecrets(): readonly string[]
  /** Makes a session as people do. */
  openNewSession(input: Parameters<SessionManager['creation']['draft']>[0]): Promise<SessionSummary>
}

/**
 * The defaults make an empty input valid: it asks for up to 20 conversations of both programs.
 */
const SessionImportSourcesInputSchema = z.object({
  query: z.string().optional().describe('A part of the title or the id.'),
  limit: z.int().min(1).max(200).default(20),
  source: z.enum(['all', 'codex', 'claude']).default('all'),
})

/**
 * Both id and path are optional, since the source decides which one is needed. readConversation
 * refuses an input without the one it needs and ignores the other.
 */
const SessionImportInputSchema = z.object({
  source: z.enum(['codex', 'claude', 'file']),
  id: z.guid().optional().describe('Of a conversation, as session_import_sources lists it.'),
  path: z.string().min(1).optional().describe('Of a JSON file with a list of messages.'),
})

/** Declares the listing. It concerns all of the person's projects, so that they are asked once. */
const listing: ToolDeclaration = {
  owner: 'application',
  effects: ['read'],
  // The agent names no path here, so there is none to judge.
  targets: () => [],
  asks: 'itself',
  waitsForPerson: true,
}

/**
 * The tools with which an agent finds what people have discussed with other coding agents, and has a session go on with
 * it.
 */
export function createSessionImportTools(needs: SessionImportNeeds, ownId: string): SessionToolFamily {
  const { sessions, approvals } = needs
  // Takes over the listing's declaration, adds running to its effects, and lets the input decide
  // how consent is asked for.
  const importing: ToolDeclaration = {
    ...listing,
    effects: ['read', 'run'],
    // A conversation is shown to the person by its title, which has to be read first.
    asks: (input) => (namesFile(input) ? 'always' : 'itself'),
    // Only a file has a path that can be judged beforehand; a conversation is named by its id.
    targets: (input) => (namesFile(input) ? findFileTargets(input, 'read', sessions.resolveFolder(ownId)) : []),
  }
  return {
    identity: 'session_import',
    category: 'integration',
    tools: [
      createTool({
        name: 'session_import_sources',
        description:
          'List the conversations that the user has had with Codex and Claude Code on this machine: those with Codex first, each the newest first. session_import brings one into this app.',
        inputSchema: SessionImportSourcesInputSchema,
        declaration: listing,
        async execute({ query, limit, source }, context) {
          // The question carries an empty input whatever the query, which fits a consent that is
          // asked for once.
          await confirmStep(approvals, context, {
            toolName: 'session_import_sources',
            declaration: listing,
            input: {},
            canRepeat: true,
            refusal: 'Listing the conversations was denied.',
          })
          // Titles and error messages come from outside this app, so they too go through the
          // redaction and the length limits.
          return toToolResult(await listSources(source, query, limit), needs.listSecrets())
        },
      }),
      createTool({
        name: 'session_import',
        description:
          'Make a session of this app that goes on with a conversation from Codex, Claude Code or a JSON file. The original stays as it is.',
        inputSchema: SessionImportInputSchema,
        declaration: importing,
        maxRetries: 0,
        async execute(input, context) {
          // The agent may work in a session below another one. The record of the root session
          // decides on place, mode and budget.
          const caller = sessions.store.requireRecord(findRootSession(context.sessionId))
          // Stops a caller beyond its limit before anything is read or stored.
          refuseBeyondSpendLimit(caller)
          const { folder, messages, title = 'Imported conversation' } = await readConversation(needs, input, context)
          // Other roles are dropped first, so that the count shown to the person is what gets
          // stored: two user, two assistant and three tool messages give 4.
          const said = messages.filter(({ role }) => role === 'user' || role === 'assistant')
          // Comes before the question, so that nobody is asked about an empty import.
          if (said.length === 0) throw new Error('There is nothing to import: no message of a person or an agent.')
          // Settled before the question, so that the folder shown is the one in which the session
          // is then made.
          const place = choosePlace(caller, folder)
          // For a file the declaration has already had the person asked, so a second question
          // would be one too many.
          if (input.source !== 'file') {
            // The result is not looked at: a refusal has to throw, or the session below would be
            // added all the same.
            await confirmStep(approvals, context, {
              toolName: 'session_import',
              declaration: { ...listing, effects: ['run'] },
              input: {
                conversation: title,
                program: PROGRAM_NAMES[input.source],
                messages: said.length,
                folder: place.projectPath,
              },
              refusal: 'The import was denied.',
            })
          }
          const session = await addSession(needs, caller, { ...place, title }, said)
          const { id: sessionId, projectPath } = session
          // The title is that of the new session, as addSession may have shortened it.
          return { ok: true, sessionId, title: session.title, projectPath, messages: said.length }
        },
      }),
    ],
  }
}

/**
 * The declaration gets its input as unknown, so the shape is tested before the source is read.
 */
const namesFile = (input: unknown) => isRecord(input) && input.source === 'file'

/** What one program has cannot be read without hiding what the other one has. */
async function listSources(wanted: 'all' | ImportSource['source'], query: string | undefined, limit: number) {
  const { searchClaudeSessions, searchCodexSessions } = await import('./programs.ts')
  const searches = { codex: searchCodexSessions, claude: searchClaudeSessions }
  const sources: ImportSource[] = []
  const unreadable: string[] = []
  for (const name of ['codex', 'claude'] as const) {
    if (wanted !== 'all' && wanted !== name) continue
    try {
      // A search that fails adds nothing here and does not keep the loop from the other program.
      sources.push(...(await searches[name](query, limit)))
    } catch (error) {
      unreadable.push(`${name}: ${formatError(error)}`)
    }
  }
  // With both programs the searches can give more than was asked for: 15 and 15 at a limit of 20
  // leave 15 of Codex and 5 of Claude Code.
  const listed = sources.slice(0, limit)
  // The count is taken after the cut. The key for failures is left out when there are none.
  return { count: listed.length, sources: listed, ...(unreadable.length > 0 && { unreadable }) }
}

interface Conversation {
  title?: string | undefined
  folder?: string | undefined
  messages: readonly { role: string; content: string; at?: number | undefined }[]
}

async function readConversation(
  { sessions, approvals }: SessionImportNeeds,
  { source, id, path }: z.output<typeof SessionImportInputSchema>,
  { sessionId, approvalGranted }: AgentToolContext,
): Promise<Conversation> {
  if (source === 'file') {
    if (path === undefined) throw new Error('A conversation in a file is named by its path.')
    const folder = sessions.resolveFolder(findRootSession(sessionId))
    return extractFileMessages(path, { folder, scope: approvals.buildSessionScope(sessionId), approvalGranted })
  }
  if (id === undefined) throw new Error('A conversation of another program is named by its id.')
  const { extractClaudeMessages, extractCodexMessages } = await import('./programs.ts')
  return source === 'codex' ? extractCodexMessages(id) : extractClaudeMessages(id)
}

/**
 * These belong together: a project's id must not be kept when the path changes to a folder
 * elsewhere.
 */
type Place = Pick<SessionRecord, 'environmentId' | 'projectId' | 'projectPath'>

/** Chooses where the conversation took place, if that folder is still there; else where it is wanted. */
function choosePlace({ projectPath, projectId, environmentId }: SessionRecord, folder: string | undefined): Place {
  // For a caller in /work/shop, a conversation from /work/shop/api stays in the caller's project.
  // One from /work/blog moves there if that is still a folder; if it is gone, the caller's place
  // is used.
  const isElsewhere =
    folder !== undefined &&
    !isPathInside(projectPath, folder) &&
    statSync(folder, { throwIfNoEntry: false })?.isDirectory()
  return isElsewhere
    ? { projectPath: folder, projectId: undefined, environmentId: 'local' }
    : { projectPath, projectId, environmentId }
}

/** Adds the session, which may do and spend no more than the one whose agent has asked for it. */
async function addSession(
  { sessions, openNewSession }: SessionImportNeeds,
  { id: callerId, spendLimitUsd, spentUsd, providerId, modelId }: SessionRecord,
  place: Place & { title: string },
  messages: Conversation['messages'],
): Promise<SessionSummary> {
  const { engine, store } = sessions
  // Chosen here because the messages are stored under it before the session exists.
  const sessionId = randomUUID()
  try {
    // The conversation is there before the session: a crash in between leaves none without it.
    await engine.engine.replaceMessages(
      sessionId,
      messages.map(({ role, content, at }) => ({
        id: randomUUID(),
        role: role === 'user' ? 'user' : 'assistant',
        content,
        ...(at !== undefined && { ts: at }),
      })),
    )
    // Without await, a rejection would leave this function past the catch, and the stored messages
    // would stay behind. The budget is what is left: a limit of 5 with 3.50 spent gives 1.50, and
    // no limit passes none on.
    return await openNewSession({
      ...place,
      title: place.title.slice(0, MAX_TITLE_LENGTH),
      kind: 'session',
      sessionId,
      providerId,
      modelId,
      // The person may have changed it since they were asked.
      mode: store.requireRecord(callerId).mode,
      ...(spendLimitUsd !== undefined && { spendLimitUsd: spendLimitUsd - spentUsd }),
      startedBy: { sessionId: callerId },
    })
  } catch (error) {
    // The messages are removed only if no session was recorded. Otherwise a session would be left
    // without its conversation.
    if (!store.rawRecord(sessionId)) await engine.engine.delete(sessionId)
    throw error
  }
}
