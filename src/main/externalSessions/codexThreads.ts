/*
 * Lists Codex threads and reads their details and latest turns by asking the Codex app server.
 * Each call, and so each page of a longer list, starts a server of its own and ends it afterwards.
 * Answers pass through the schemas first, so an unexpected shape fails instead of reaching the
 * caller, and are then reduced to the fields needed here.
 */
import { z } from 'zod'
import { callCodex } from './codexAppServer.ts'
import { readItemText } from './codexHistory.ts'
import { titleFrom } from './conversation.ts'

const PAGE_SIZE = 100

const text = z.string()
const optionalText = text.nullish()

const Thread = z.object({
  id: text,
  name: optionalText,
  preview: optionalText,
  cwd: text,
  status: z.looseObject({ type: text }),
  /** Seconds since the epoch. */
  updatedAt: z.number().nullish(),
})

const ThreadPage = z.object({ data: z.array(Thread), nextCursor: optionalText })
/**
 * Items are loose because a strict object schema would drop the text and content that readItemText
 * looks for.
 */
const TurnPage = z.object({
  data: z.array(z.object({ id: text, status: z.unknown(), items: z.array(z.looseObject({ type: text })) })),
  nextCursor: optionalText,
})

/** The threads that Codex knows on this machine, newest first. */
export async function listCodexThreads(query?: string, limit = 20, signal?: AbortSignal) {
  // Asks only for what is still missing: with full pages, a limit of 250 leads to requests for
  // 100, 100 and 50.
  const threads = await readPages(ThreadPage, limit, (missing, cursor) =>
    callCodex(
      'thread/list',
      {
        limit: Math.min(PAGE_SIZE, missing),
        sortKey: 'updated_at',
        sortDirection: 'desc',
        modelProviders: [],
        sourceKinds: ['cli', 'vscode', 'exec', 'appServer'],
        ...(query && { searchTerm: query }),
        ...cursor,
      },
      signal,
    ),
  )
  return threads.found.map((thread) => ({
    provider: 'codex' as const,
    sessionId: thread.id,
    title: findTitle(thread),
    projectPath: thread.cwd,
    status: thread.status.type,
    ...(typeof thread.updatedAt === 'number' && { updatedAt: new Date(thread.updatedAt * 1000).toISOString() }),
  }))
}

export async function findCodexThread(threadId: string, signal?: AbortSignal) {
  const thread = Thread.parse((await callCodex('thread/read', { threadId }, signal)).thread)
  return { title: findTitle(thread), folder: thread.cwd, status: thread.status.type }
}

/** The last turns of a thread, oldest first. */
export async function readCodexTurns(threadId: string, limit = 20, signal?: AbortSignal) {
  // Newest turns are requested first so that the limit keeps the latest ones; they are turned
  // round below.
  const { found, hasMore } = await readPages(TurnPage, limit, (_, cursor) =>
    callCodex('thread/turns/list', { threadId, limit, sortDirection: 'desc', itemsView: 'summary', ...cursor }, signal),
  )
  const turns = found.toReversed().map(({ id: turnId, status, items }) => ({
    turnId,
    status,
    messages: items.flatMap((item) => {
      // Other kinds of items are left out, as are empty ones, so a turn may remain with no
      // messages.
      const role = item.type === 'userMessage' ? 'user' : item.type === 'agentMessage' ? 'assistant' : undefined
      const content = readItemText(item)
      return role && content !== '' ? [{ role, content }] : []
    }),
  }))
  return { turns, hasMore }
}

/**
 * Reads on while the server names a next page and the limit is not reached. A short page does not
 * end it: with a limit of 20 and a first page of 15, the next read is told that 5 are missing.
 * What a page brings beyond the limit is cut off.
 */
async function readPages<Item>(
  Page: z.ZodType<{ data: Item[]; nextCursor?: string | null | undefined }>,
  limit: number,
  read: (missing: number, cursor: { cursor?: string }) => Promise<Record<string, unknown>>,
): Promise<{ found: Item[]; hasMore: boolean }> {
  const found: Item[] = []
  let cursor: string | undefined
  do {
    const page = Page.parse(await read(limit - found.length, cursor === undefined ? {} : { cursor }))
    found.push(...page.data)
    cursor = page.nextCursor ?? undefined
  } while (cursor !== undefined && found.length < limit)
  return { found: found.slice(0, limit), hasMore: cursor !== undefined }
}

/**
 * An empty name counts as none, and the id stands in when the preview gives no title either.
 */
function findTitle({ name, preview, id }: z.output<typeof Thread>): string {
  return name || titleFrom(preview ?? '') || id
}
