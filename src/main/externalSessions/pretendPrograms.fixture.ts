/*
 * Gives tests executable pretend versions of Claude Code and Codex, and writes the kinds of files
 * that such programs keep. Each script speaks in lines of JSON over stdin and stdout. Claude's
 * answers the handshake, calls the hook, asks for permission, and ends with a result that also
 * reports two environment variables. Codex's refuses a turn that is not started as untrusted, asks
 * about a command and then about a file change, and joins the decisions in its last message.
 * Installing comes first, as it makes the homes into which a test then writes histories.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { loadSqliteDb } from '@loomdesk/engine-shared/db'
import { vi } from 'vitest'

/** Claude Code's side of a turn: it wants to run a command, and says what has become of that. */
const claude = `
const { createInterface } = require('node:readline')
const { readFileSync } = require('node:fs')
const [first] = process.argv.slice(2)
const say = (message) => console.log(JSON.stringify(message))
const ask = (request_id, request) => say({ type: 'control_request', request_id, request })
const end = (result, is_error) => {
  say({ type: 'result', subtype: 'success', is_error, result, session_id: '' })
  process.exit()
}
if (first === 'agents') console.log(readFileSync(process.env.CLAUDE_CONFIG_DIR + '/agents.json', 'utf8'))
else if (first === 'auth') say({ loggedIn: process.env.ANTHROPIC_API_KEY === undefined })
else createInterface({ input: process.stdin }).on('line', (line) => {
  const { type, request, request_id, response, message } = JSON.parse(line)
  if (type === 'control_request') {
    const [{ hookCallbackIds: [callback_id] }] = request.hooks.PreToolUse
    globalThis.hook = { subtype: 'hook_callback', callback_id, input: { hook_event_name: 'PreToolUse' } }
    say({ type: 'control_response', response: { subtype: 'success', request_id, response: {} } })
  } else if (type === 'user') ask('hook', hook)
  else if (response.request_id === 'hook') {
    if (response.response.hookSpecificOutput.permissionDecision !== 'ask') end('It ran unasked.', true)
    const input = { command: 'npm test' }
    ask('tool', { subtype: 'can_use_tool', tool_name: 'Bash', input, tool_use_id: 'one' })
  } else if (response.request_id === 'tool') {
    const { ANTHROPIC_API_KEY: key, LOOMDESK_SECRET_PASSPHRASE: passphrase } = process.env
    const isAllowed = response.response.behavior === 'allow'
    end(isAllowed ? JSON.stringify({ ran: response.response.updatedInput.command, key, passphrase }) : 'Stopped.', !isAllowed)
  }
})
`

/** Codex's server with 250 threads, and a turn that wants to run a command and to edit a file. */
const codex = `
const { writeFileSync } = require('node:fs')
const { createInterface } = require('node:readline')
const say = (message) => console.log(JSON.stringify(message))
const cwd = process.env.CODEX_PROJECT
const describe = (number) => {
  const id = '00000000-0000-7000-8000-' + String(number).padStart(12, '0')
  return { id, name: null, preview: 'Thread ' + number, cwd, status: { type: 'idle' }, updatedAt: 1e9 - number }
}
const turn = (number) => {
  const content = [{ type: 'text', text: 'Question ' + number }]
  return { id: String(number), status: 'completed', items: [{ type: 'userMessage', content }, { type: 'reasoning' }] }
}
const answers = {
  initialize: () => ({}),
  'thread/read': ({ threadId }) => ({ thread: { ...describe(0), id: threadId } }),
  'thread/list'({ limit, cursor = 0 }) {
    const next = Number(cursor) + limit
    return { data: Array.from({ length: limit }, (_, index) => describe(Number(cursor) + index)), nextCursor: String(next) }
  },
  'thread/turns/list': () => ({ data: [turn(3), turn(2), turn(1)], nextCursor: 'more' }),
  'thread/resume': () => ({ approvalPolicy: 'on-request', approvalsReviewer: 'auto_review' }),
  'thread/settings/update'(settings) {
    writeFileSync(process.env.CODEX_HOME + '/settings.json', JSON.stringify(settings))
    return {}
  },
  'turn/start'({ approvalPolicy }) {
    if (approvalPolicy !== 'untrusted') throw new Error('It would run unasked.')
    const item = { type: 'fileChange', id: 'edit', changes: [{ path: cwd + '/a.txt', diff: 'hello', kind: { type: 'add' } }] }
    setImmediate(() => {
      say({ method: 'item/started', params: { item } })
      say({ id: 'run', method: 'item/commandExecution/requestApproval', params: { command: "/bin/bash -lc 'npm test'", cwd } })
    })
    return {}
  },
}
const decisions = []
createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, method, params, result } = JSON.parse(line)
  if (method) return id === undefined || say({ id, result: answers[method](params) })
  decisions.push(result.decision)
  if (id === 'run') return say({ id: 'edit', method: 'item/fileChange/requestApproval', params: { itemId: 'edit' } })
  say({ method: 'item/completed', params: { item: { type: 'agentMessage', text: decisions.join(' and ') } } })
  const status = decisions.includes('cancel') ? 'interrupted' : 'completed'
  say({ method: 'turn/completed', params: { turn: { status } } })
})
`

/** Puts both programs on the PATH, with homes of their own. */
export function installPretendPrograms(root: string, project: string) {
  // The cast tells TypeScript that three names give three paths, as map yields an array of no
  // known length.
  const [programs, claudeHome, codexHome] = ['programs', 'claude', 'codex'].map((name) => join(root, name)) as [
    string,
    string,
    string,
  ]
  for (const [name, source] of Object.entries({ claude, codex })) {
    // The first line names the very Node.js that runs the tests, so the script depends on no node
    // in the PATH. The mode lets it be started by its bare name.
    writeWhole(join(programs, name), `#!${process.execPath}\n${source}`, 0o755)
  }
  // The pretend programs come first, so that they win over installed ones of the same name. The
  // rest of the PATH stays for other commands.
  vi.stubEnv('PATH', `${programs}${delimiter}${process.env.PATH}`)
  vi.stubEnv('CLAUDE_CONFIG_DIR', claudeHome)
  vi.stubEnv('CODEX_HOME', codexHome)
  // The Codex script gives this folder as the cwd of its threads and puts the file that it wants
  // to add, a.txt, in it.
  vi.stubEnv('CODEX_PROJECT', project)
  // The Claude script prints this file for its agents command and would fail without it. A test
  // that needs running sessions can overwrite the empty list.
  writeWhole(join(claudeHome, 'agents.json'), '[]')
  // This is not recursive, so a second install in the same root fails here. The parent exists by
  // now, as the writes above have made it.
  mkdirSync(codexHome)
  return { claudeHome, codexHome }
}

/**
 * Puts one JSON object on each line, with a line feed after the last one too. No entries give an
 * empty file, and an earlier file is replaced, not extended.
 */
export function writeLines(path: string, entries: readonly object[]): void {
  writeWhole(path, entries.map((entry) => `${JSON.stringify(entry)}\n`).join(''))
}

export function writeWhole(path: string, text: string, mode?: number): void {
  // The mode is for folders made here; one that exists already keeps its own.
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
  // The mode counts only when the file is new. Without one, Node.js takes 0o666 less the umask.
  writeFileSync(path, text, { mode })
}

/**
 * One row of history, short enough to write inline in a test. The order is not that of the table,
 * where the JSON comes before the type.
 */
type CodexItem = [
  recordingId: string,
  ordinal: number,
  type: 'agentMessage' | 'reasoning' | 'userMessage',
  item: object,
]

/**
 * Creates the table and fills it in the order given. It can run only once for a home, as creating
 * the table again would fail.
 */
export function writeCodexHistory(codexHome: string, items: readonly CodexItem[]): void {
  const db = loadSqliteDb(join(codexHome, 'thread_history_1.sqlite'))
  db.exec(
    'CREATE TABLE thread_items (thread_id TEXT, rollout_ordinal INTEGER, created_at_ms INTEGER, item_json TEXT, item_type TEXT)',
  )
  // Values are bound by position, so the call below must follow the order of the columns above.
  const insert = db.prepare('INSERT INTO thread_items VALUES (?, ?, ?, ?, ?)')
  // The time is derived from the ordinal, so that both give the same order: ordinal 3 becomes 3000
  // ms.
  for (const [id, ordinal, type, item] of items) insert.run(id, ordinal, ordinal * 1000, JSON.stringify(item), type)
  db.close()
}
