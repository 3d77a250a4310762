import { isRecord } from '@loomdesk/engine-shared'
import type { OutsideTurn } from './claudeTurns.ts'
import { CodexAppServer } from './codexAppServer.ts'

type Fields = Record<string, unknown>

/** Makes a message the next turn of a Codex thread. Answers its last words. */
export async function runCodexTurn(turn: OutsideTurn): Promise<string> {
  let settings: Fields | undefined
  try {
    return await runAskingTurn(turn, (before) => (settings = before))
  } finally {
    // Codex keeps them with the thread. Without the old ones, it only asks the person more than they want.
    if (settings) await restoreSettings(turn.sessionId, settings).catch(() => {})
  }
}

/** Whatever does more than read is asked about, while it runs. */
async function runAskingTurn(
  { sessionId: threadId, folder, text, judge, signal }: OutsideTurn,
  onSettings: (before: Fields) => void,
): Promise<string> {
  const end = Promise.withResolvers<unknown>()
  const edits = new Map<unknown, readonly Fields[]>()
  let lastWords = ''
  let refusal: string | undefined

  async function ask(calls: Parameters<typeof judge>[0][]): Promise<Fields> {
    // A request that cannot be shown for approval is refused.
    if (calls.length === 0) refusal = 'Codex has asked for something that cannot be approved here.'
    for (const call of calls) refusal ??= await judge(call)
    return { decision: refusal === undefined ? 'accept' : 'cancel' }
  }

  await using server = await CodexAppServer.start(signal, {
    onNotice(method, { item, turn }) {
      if (method === 'turn/completed') end.resolve(turn)
      if (!isRecord(item)) return
      if (item.type === 'fileChange' && Array.isArray(item.changes)) edits.set(item.id, item.changes.filter(isRecord))
      if (method === 'item/completed' && item.type === 'agentMessage') lastWords = String(item.text)
    },
    async onRequest(method, { itemId, command, cwd }) {
      if (method === 'item/commandExecution/requestApproval') {
        if (typeof command !== 'string') return ask([])
        const place = typeof cwd === 'string' ? cwd : folder
        return ask([{ tool: 'Bash', input: { command: omitShell(command) }, folder: place }])
      }
      if (method === 'item/fileChange/requestApproval') {
        return ask((edits.get(itemId) ?? []).flatMap((change) => describeEdit(change, folder)))
      }
      throw new Error(`LoomDesk does not answer "${method}".`)
    },
  })
  const { approvalPolicy, approvalsReviewer } = await server.request('thread/resume', { threadId, excludeTurns: true })
  onSettings({ approvalPolicy, approvalsReviewer })
  await server.request('turn/start', {
    threadId,
    input: [{ type: 'text', text, text_elements: [] }],
    approvalPolicy: 'untrusted',
    approvalsReviewer: 'user',
  })
  const turn = await server.whileRunning(end.promise)
  if (isRecord(turn) && turn.status === 'completed') return lastWords
  const reason = isRecord(turn) && isRecord(turn.error) ? String(turn.error.message) : undefined
  throw new Error(refusal ?? reason ?? 'Codex has ended the turn without an answer.')
}

async function restoreSettings(threadId: string, settings: Fields): Promise<void> {
  await using server = await CodexAppServer.start()
  await server.request('thread/resume', { threadId, excludeTurns: true })
  await server.request('thread/settings/update', { threadId, ...settings })
}

/**
 * Codex names its shell before each command, so that no rule for the command itself would hold. Only the system's Bash is
 * left out, whose language the rules know, and only before single quotes, between which all stands as it will run.
 */
function omitShell(command: string): string {
  return /^\/(?:usr\/)?bin\/bash -lc '([^']+)'$/.exec(command)?.[1] ?? command
}

/** Describes an edit as calls. A moved file is written in one place, and gone from the other. */
function describeEdit({ path, diff, kind }: Fields, folder: string) {
  const paths = [path, isRecord(kind) ? kind.move_path : undefined]
  return paths
    .filter((file) => typeof file === 'string')
    .map((file) => ({ tool: 'Write', input: { file_path: file, content: diff }, folder }))
}
