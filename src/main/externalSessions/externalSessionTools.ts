/*
 * Gives an agent three tools for the sessions that Claude Code and Codex keep on this machine: to
 * list them, to read what was said last, and to send a message as the next turn. Reading and
 * sending first look the session up, because the question to the person shows its title and
 * folder, and hand over or run something only after confirmStep has let them. For Claude, a
 * session is pieced together from the record of a running process and the stored transcript,
 * either of which may be absent. Results leave through toToolResult together with the current list
 * of secrets.
 */
import { basename, join } from 'node:path'
import type { SessionToolFamily } from '@loomdesk/engine-core/tool-index'
import {
  type AgentToolContext,
  createTool,
  findRootSession,
  formatError,
  isPathInside,
  type ToolDeclaration,
} from '@loomdesk/engine-shared'
import { withFileLock } from '@loomdesk/engine-shared/storage'
import { z } from 'zod'
import { type ApprovalGate, confirmStep } from '../approvals/index.ts'
import type { SessionManager } from '../sessions/index.ts'
import { matchesQuery, PROGRAM_NAMES } from './conversation.ts'
import { judgeFor } from './outsideToolCalls.ts'
import { toToolResult } from './toolResult.ts'

export interface ExternalSessionNeeds {
  /**
   * Holds the lock files for sending, one for each session id, under external-sessions.
   */
  dataDir: string
  sessions: SessionManager
  approvals: Pick<ApprovalGate, 'approve'>
  /**
   * A function and not a list, so that each result is made with the secrets known at that moment.
   */
  listSecrets(): readonly string[]
}

/**
 * Its options also set which programs are asked when a listing names none.
 */
const Provider = z.enum(['claude', 'codex'])
/**
 * Checks the form 8-4-4-4-12 in hex digits. The id becomes a part of the lock file's path, so a
 * value such as "../x" has to fail here.
 */
const sessionId = z.guid().describe('As external_session_list gives it.')

const LIST_INPUT = z.object({
  provider: Provider.optional().describe('Without it, the sessions of both.'),
  query: z.string().optional().describe('A part of the title.'),
  limit: z.int().min(1).max(200).default(20),
})

const READ_INPUT = z.object({
  provider: Provider,
  sessionId,
  limit: z.int().min(1).max(100).default(20).describe('How many of the last messages, or turns of Codex.'),
  messageId: z.string().optional().describe('Brings this message of Claude Code alone.'),
})

/**
 * Trimming comes before the length check, so a text of blanks alone is rejected, and the other
 * agent gets the text without outer blanks.
 */
const SEND_INPUT = z.object({ provider: Provider, sessionId, text: z.string().trim().min(1) })

/** Declares a tool that reads sessions. It asks once it knows which session it is about. */
const looking: ToolDeclaration = {
  owner: 'application',
  effects: ['read'],
  // The input holds an id or a search word but no path, so nothing can be named before the session
  // is found.
  targets: () => [],
  asks: 'itself',
  waitsForPerson: true,
}
const writing: ToolDeclaration = { ...looking, effects: ['run'] }

/** The tools with which an agent follows and continues what other coding agents do on this machine. */
export function createExternalSessionTools(needs: ExternalSessionNeeds): SessionToolFamily {
  const { dataDir, sessions, approvals, listSecrets } = needs

  /** Sessions of the own project are up to the mode. Each other one is asked about. */
  async function askToRead(context: AgentToolContext, { title, folder }: FoundSession) {
    // The project is that of the root session, so that a session below it is measured against the
    // same folder.
    const { projectPath } = sessions.store.requireRecord(findRootSession(context.sessionId))
    const isOwn = isPathInside(projectPath, folder)
    // A refusal rejects, so whatever a caller does after awaiting this needs no check of its own.
    // For an own session, asks is overwritten with undefined, which takes back the 'itself' of the
    // shared declaration.
    await confirmStep(approvals, context, {
      toolName: 'external_session_read',
      declaration: { ...looking, asks: isOwn ? undefined : 'itself' },
      input: { session: title, folder },
      canRepeat: !isOwn,
      refusal: 'Reading the session was denied.',
    })
  }

  return {
    identity: 'external_sessions',
    category: 'integration',
    tools: [
      createTool({
        name: 'external_session_list',
        description:
          'List the sessions of Claude Code and Codex on this machine, newest first, also those that run in a terminal at this moment.',
        inputSchema: LIST_INPUT,
        declaration: looking,
        async execute({ provider, query, limit }, context) {
          await confirmStep(approvals, context, {
            toolName: 'external_session_list',
            declaration: looking,
            input: {},
            canRepeat: true,
            refusal: 'Listing the sessions was denied.',
          })
          const { listCodexThreads } = await loadPrograms()
          // Functions, so that naming one provider leaves the other program alone.
          const lists = {
            claude: () => listClaudeSessions(query, limit),
            codex: () => listCodexThreads(query, limit, context.signal),
          }
          // With one provider named, its failure fails the call. It becomes an entry in the list
          // only when both were wanted.
          if (provider) return toToolResult(await lists[provider](), listSecrets())
          // The limit counts for each program: with 20, up to 40 entries can come back.
          const found = await Promise.all(
            Provider.options.map((name) =>
              // Most people have one of them, and its sessions are worth something without the others.
              lists[name]().catch((error: unknown) => {
                // A stopped call has to reject. Otherwise the stop would be reported as a program
                // that is unavailable.
                context.signal?.throwIfAborted()
                return [{ provider: name, unavailable: formatError(error) }]
              }),
            ),
          )
          return toToolResult(found.flat(), listSecrets())
        },
      }),
      createTool({
        name: 'external_session_read',
        description: 'Read what was said last in a session of Claude Code or Codex, also while it runs in a terminal.',
        inputSchema: READ_INPUT,
        declaration: looking,
        async execute({ provider, sessionId: id, limit, messageId }, context) {
          if (provider === 'codex') {
            const { findCodexThread, readCodexTurns } = await loadPrograms()
            const thread = await findCodexThread(id, context.signal)
            // The turns are fetched only after this, since finding the thread already gives the
            // title and folder for the question.
            await askToRead(context, thread)
            const { title, status } = thread
            const turns = await readCodexTurns(id, limit, context.signal)
            return toToolResult({ provider, sessionId: id, title, status, ...turns }, listSecrets())
          }
          // The transcript is read before the question, because the title may come from it. Its
          // messages stay in this function until the person has agreed.
          const { live, messages, ...session } = await findClaudeSession(id)
          await askToRead(context, session)
          // With 50 messages and a limit of 20, the last 30 are cut to messages 31 to 50. An id
          // ignores the limit, and an unknown one gives an empty list.
          const wanted =
            messageId === undefined ? messages.slice(-limit) : messages.filter((one) => one.id === messageId)
          const result = {
            provider,
            sessionId: id,
            title: session.title,
            projectPath: session.folder,
            live: live !== undefined,
            ...(live && { status: live.status, kind: live.kind, messagingSupported: false }),
            messages: wanted.map(({ id: messageId, role, content }) => ({ messageId, role, content })),
          }
          return toToolResult(result, listSecrets())
        },
      }),
      createTool({
        name: 'external_session_send',
        description:
          'Continue a session of Claude Code or Codex that is open nowhere: your message is its next turn, and you get the answer. The user confirms it, and is asked about what that agent does as about your own calls.',
        inputSchema: SEND_INPUT,
        declaration: writing,
        maxRetries: 0,
        async execute({ provider, sessionId: id, text }, context) {
          const { signal } = context
          const { findCodexThread, requireIdleClaudeSession, runClaudeTurn, runCodexTurn } = await loadPrograms()
          // Comes before the question, so that nobody is asked to confirm a message that could not
          // be sent anyway.
          if (provider === 'claude') await requireIdleClaudeSession(id, signal)
          const { title, folder } = await (provider === 'claude' ? findClaudeSession(id) : findCodexThread(id, signal))
          // Unlike the other two tools, this one does not set canRepeat, and the full text is part
          // of what is shown.
          await confirmStep(approvals, context, {
            toolName: 'external_session_send',
            declaration: writing,
            input: { session: title, program: PROGRAM_NAMES[provider], folder, text },
            refusal: 'Writing to the session was denied.',
          })
          // The judge is bound to the calling session, so what the other agent tries during the
          // turn is decided under that session's id and signal.
          const turn = { sessionId: id, folder, text, judge: judgeFor(approvals, context), signal }
          // Two concurrent turns would overwrite each other's conversation.
          const answer = await withFileLock(join(dataDir, 'external-sessions', id), async () => {
            if (provider === 'codex') return runCodexTurn(turn)
            // The person may have opened the conversation before they approved.
            await requireIdleClaudeSession(id, signal)
            return runClaudeTurn(turn)
          })
          return toToolResult({ ok: true, sessionId: id, answer }, listSecrets())
        },
      }),
    ],
  }
}

/**
 * Loads the module at the first call of a tool. Later calls get the same instance from the module
 * cache.
 */
const loadPrograms = () => import('./programs.ts')

interface FoundSession {
  title: string
  folder: string
}

/**
 * Joins both sources, the running process first for the folder. A session in which nothing was
 * said has no transcript yet, so it is named after its folder, "/work/elsewhere" giving
 * "elsewhere", and has no messages.
 */
async function findClaudeSession(id: string) {
  const { discoverClaudeLiveSession, readClaudeTranscript } = await loadPrograms()
  const [live, conversation] = await Promise.all([discoverClaudeLiveSession(id), readClaudeTranscript(id)])
  const folder = live?.cwd ?? conversation?.folder
  if (folder === undefined) throw new Error(`Claude session not found: ${id}`)
  return { live, folder, title: conversation?.title ?? basename(folder), messages: conversation?.messages ?? [] }
}

/** Lists the sessions, with those that run first. Nothing was said yet in some of these. */
async function listClaudeSessions(query: string | undefined, limit: number) {
  const { listClaudeLiveSessions, searchClaudeSessions } = await loadPrograms()
  const [live, stored] = await Promise.all([listClaudeLiveSessions(limit), searchClaudeSessions(query, limit)])
  // A stored title has already passed the search. Without one, only the id can match: the query
  // "greet" drops such a session, while no query keeps it.
  const running = live.flatMap(({ sessionId: id, cwd, status, kind }) => {
    const title = stored.find((session) => session.id === id)?.title
    if (title === undefined && !matchesQuery(query, [id])) return []
    return [{ provider: 'claude' as const, sessionId: id, title, projectPath: cwd, live: true, status, kind }]
  })
  // A running session usually has a transcript too, and would appear twice without this filter.
  const resting = stored
    .filter(({ id }) => !live.some((session) => session.sessionId === id))
    .map(({ id, title, projectPath, updatedAt }) => {
      return { provider: 'claude' as const, sessionId: id, title, projectPath, live: false, updatedAt }
    })
  // Each list can be as long as the limit. With a limit of 20, 3 running and 20 resting sessions
  // become 3 and 17.
  return [...running, ...resting].slice(0, limit)
}
