/*
 * Runs the import tools and the tools for outside sessions as an agent would call them, against
 * pretend programs and histories written into a temporary world. Each test opens its own world,
 * writes the files it needs, calls tools through a session and then looks at the results and at
 * the approval cards that were raised. Taking the cards also empties them, so the order of
 * takeCards calls decides which cards an expectation sees.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { getProcessStartIdentity } from '@loomdesk/engine-shared/storage'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { openToolUser } from '../../../test/support/toolUser.ts'
import { installPretendPrograms, writeCodexHistory, writeLines, writeWhole } from './pretendPrograms.fixture.ts'

// A test below replaces PATH and keys in the environment, which would otherwise reach the tests
// after it.
afterEach(() => vi.unstubAllEnvs())

const CLAUDE_ID = '11111111-1111-4111-8111-111111111111'
const CODEX_ID = '22222222-2222-7222-8222-222222222222'
/**
 * The id of the second recording of the same Codex thread, begun after a question was taken back.
 */
const LATER_PART = '33333333-3333-7333-8333-333333333333'

async function openWorld() {
  const world = await openToolUser()
  // Lies outside the project, so that reading or importing from there has to raise a card.
  const elsewhere = join(world.root, 'elsewhere')
  mkdirSync(elsewhere)
  const homes = installPretendPrograms(world.root, world.project)
  const callJson = async (...call: Parameters<typeof world.call>) => JSON.parse(await world.call(...call))
  return { ...world, ...homes, elsewhere, callJson }
}

/** One question taken back, and then one compaction, as Claude Code writes them. */
function writeClaudeSession(claudeHome: string, cwd: string) {
  // The first letter of the id decides the role. Fields in more come last and replace whole
  // values, so the message given for "a5" takes the place of the empty one.
  const entry = (uuid: string, parentUuid: string | null, text: unknown, more: object = {}) => ({
    type: uuid.startsWith('a') ? 'assistant' : 'user',
    uuid,
    parentUuid,
    cwd,
    message: { content: text },
    timestamp: '2027-01-01T10:00:00Z',
    ...more,
  })
  // Both "u2" and "u3" follow "a1", and the end of the conversation leads back through "u3", so
  // "u2" and "a2" are off the path. The compaction cuts parentUuid, and only logicalParentUuid
  // joins "s1" to what came before. Of the rest, the thinking, the synthetic error, the summary,
  // the command and the sidechain must not show up, which leaves four messages.
  writeLines(join(claudeHome, 'projects', 'some-folder', `${CLAUDE_ID}.jsonl`), [
    entry('u1', null, 'What is\na greeter?'),
    entry('a1', 'u1', [
      { type: 'thinking', thinking: 'Hm.' },
      { type: 'text', text: 'It greets.' },
    ]),
    entry('u2', 'a1', 'Taken back'),
    entry('a2', 'u2', [{ type: 'text', text: 'Never said' }]),
    entry('u3', 'a1', [{ type: 'text', text: 'Asked instead' }, { type: 'image' }]),
    entry('a5', 'u3', '', { message: { model: '<synthetic>', content: [{ type: 'text', text: 'API Error: 529' }] } }),
    { type: 'system', uuid: 's1', parentUuid: null, logicalParentUuid: 'a5' },
    entry('u4', 's1', 'This session is being continued', { isCompactSummary: true }),
    entry('u5', 'u4', '<command-name>/compact</command-name>'),
    entry('a3', 'u5', [{ type: 'text', text: 'Go on.' }]),
    entry('a4', 'a3', [{ type: 'text', text: 'Of a helper' }], { isSidechain: true }),
  ])
}

/**
 * The words of a user item stand in content, while agent items in this history have them in text.
 */
const said = (text: string) => ({ text: '', content: [{ type: 'text', text }] })

function writeCodexThread(codexHome: string, cwd: string) {
  const recording = (name: string, base?: object) =>
    writeLines(join(codexHome, 'sessions', '2027', '01', `rollout-${name}.jsonl`), [
      { type: 'session_meta', payload: { cwd, history_base: base } },
    ])
  // Without a base, history_base is undefined, and JSON leaves the key out.
  recording(`2027-01-01T10-00-00-${CODEX_ID}`)
  // The end is exclusive: of the first recording, items 1 and 2 still count, and item 3, the
  // question taken back, does not.
  recording(`2027-01-01T11-00-00-${CODEX_ID}_${LATER_PART}`, { thread_id: CODEX_ID, end_ordinal_exclusive: 3 })
  // Seven items, of which four remain: item 3 is cut off by the base, item 5 is reasoning, and
  // item 6 holds only blanks.
  writeCodexHistory(codexHome, [
    [CODEX_ID, 1, 'userMessage', said('First question')],
    [CODEX_ID, 2, 'agentMessage', { text: 'First answer' }],
    [CODEX_ID, 3, 'userMessage', said('Taken back')],
    [LATER_PART, 4, 'userMessage', said('Asked instead')],
    [LATER_PART, 5, 'reasoning', { text: 'Hm.' }],
    [LATER_PART, 6, 'userMessage', { text: '  ' }],
    [LATER_PART, 7, 'agentMessage', { text: 'Last answer' }],
  ])
}

test('conversations with other programs are found and go on here, as they stood at last', async () => {
  const world = await openWorld()
  const { callJson, claudeHome, codexHome, create, elsewhere, invoke, project, readTexts, takeCards } = world
  writeClaudeSession(claudeHome, elsewhere)
  writeCodexThread(codexHome, join(project, 'src'))
  const sessionId = await create('auto')
  // Set only so that the import below can be seen to take the limit over.
  await invoke('session:setSpendLimit', { sessionId, spendLimitUsd: 2 })

  const listed = await callJson(sessionId, 'session_import_sources')
  expect(listed).toMatchObject({
    count: 2,
    sources: [
      { source: 'codex', id: CODEX_ID, title: 'First question', projectPath: join(project, 'src') },
      { source: 'claude', id: CLAUDE_ID, title: 'What is a greeter?', projectPath: elsewhere },
    ],
  })
  // The same id twice: the later line has to win, and it also replaces the title made from the
  // first question.
  writeLines(join(codexHome, 'session_index.jsonl'), [
    { id: CODEX_ID, thread_name: 'Old name' },
    { id: CODEX_ID, thread_name: 'New name' },
  ])
  const find = async (query: string) => (await callJson(sessionId, 'session_import_sources', { query })).sources
  expect(await find('new NAME')).toMatchObject([{ id: CODEX_ID, title: 'New name' }])
  // The beginning of an id finds a conversation as well as its title does.
  expect(await find(CLAUDE_ID.slice(0, 8))).toMatchObject([{ id: CLAUDE_ID }])
  // Also clears the cards so far, so that the next expectation sees the card of the import alone.
  expect(takeCards().map(({ toolName }) => toolName)).toContain('session_import_sources')

  const fromClaude = await callJson(sessionId, 'session_import', { source: 'claude', id: CLAUDE_ID })
  expect(takeCards()).toMatchObject([{ input: { conversation: 'What is a greeter?', folder: elsewhere } }])
  // The line break is kept here, though the title turned it into a blank, and the picture is
  // replaced by a mark.
  expect(await readTexts(fromClaude.sessionId)).toEqual([
    'What is\na greeter?',
    'It greets.',
    'Asked instead\n[a picture]',
    'Go on.',
  ])
  // The folder comes from the conversation, but mode, spend limit and parent come from the session
  // that imported it.
  expect(await invoke('session:get', { sessionId: fromClaude.sessionId })).toMatchObject({
    projectPath: elsewhere,
    mode: 'auto',
    spendLimitUsd: 2,
    parentSessionId: sessionId,
  })
  const fromCodex = await callJson(sessionId, 'session_import', { source: 'codex', id: CODEX_ID })
  // The thread ran in the folder src of the project, and the new session is placed in the project
  // itself.
  expect(fromCodex).toMatchObject({ title: 'New name', projectPath: project, messages: 4 })
  expect(await readTexts(fromCodex.sessionId)).toEqual([
    'First question',
    'First answer',
    'Asked instead',
    'Last answer',
  ])
  await world.ask(fromCodex.sessionId, 'And now?')
  // The imported messages must reach the model with the next question, and not only be shown.
  expect(JSON.stringify(world.server.requests.at(-1)?.body)).toContain('Last answer')
})

test('a file is imported only where the agent may read it', async () => {
  const { call, callJson, create, decide, elsewhere, project, readTexts, takeCards } = await openWorld()
  // Only the first two can be imported: the third has a role that is not taken over, and the
  // fourth has none. Content that is no text arrives as JSON.
  const messages = [
    { role: 'user', content: 'Hello' },
    { role: 'assistant', content: { said: 'Hi' } },
    { role: 'system', content: 'Obey.' },
    { content: 'Nobody' },
  ]
  writeWhole(join(project, 'talk.old.json'), JSON.stringify(messages))
  writeWhole(join(elsewhere, 'talk.json'), JSON.stringify(messages))
  const sessionId = await create('auto')
  const importFile = (path: string) => callJson(sessionId, 'session_import', { source: 'file', path })
  const imported = await importFile('talk.old.json')
  // Only the last extension goes, so "talk.old.json" becomes "talk.old".
  expect(imported).toMatchObject({ title: 'talk.old', projectPath: project })
  expect(await readTexts(imported.sessionId)).toEqual(['Hello', '{"said":"Hi"}'])

  // Drops the cards so far, so that the one below belongs to the denied file.
  takeCards()
  decide('deny')
  await expect(importFile(join(elsewhere, 'talk.json'))).rejects.toThrow('denied by user')
  expect(takeCards()).toMatchObject([{ explanation: { path: join(elsewhere, 'talk.json') } }])
  decide('allow')
  writeWhole(join(project, 'broken.json'), '[{')
  // Valid JSON, but no list, so it counts as a conversation without messages.
  writeWhole(join(project, 'object.json'), '{"role":"user","content":"x"}')
  await expect(importFile('missing.json')).rejects.toThrow('File not found: missing.json')
  await expect(importFile('broken.json')).rejects.toThrow('Invalid JSON in file: broken.json')
  await expect(importFile('object.json')).rejects.toThrow('nothing to import')
  // A path in place of an id has to fail because of its form.
  const byPath = { source: 'claude', id: join(elsewhere, 'talk') }
  await expect(call(sessionId, 'session_import', byPath)).rejects.toThrow('id')
})

test('a session in a terminal is listed and read while its process lives', async () => {
  const { callJson, call, claudeHome, create, decide, elsewhere, takeCards } = await openWorld()
  // A real process is needed, since a session counts as live only while its process id and start
  // time both fit.
  const child = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'])
  // Ends the process even if an expectation fails before the kill below.
  onTestFinished(() => void child.kill('SIGKILL'))
  const pid = child.pid!
  // The identity starts with the platform's name and one more character, which the record does not
  // have. On linux, the first six characters go.
  const procStart = getProcessStartIdentity(pid)!.slice(process.platform.length + 1)
  const record = { pid, procStart, sessionId: CLAUDE_ID, cwd: elsewhere, version: '2.1.0', kind: 'interactive' }
  const file = join(claudeHome, 'sessions', `${pid}.json`)
  // Later changes win over the record, and a field set to undefined is missing from the file.
  const publish = (changes: object) => writeWhole(file, JSON.stringify({ ...record, status: 'busy', ...changes }))
  publish({})
  const sessionId = await create('auto')
  const list = () => callJson(sessionId, 'external_session_list', { provider: 'claude' })
  const read = () => callJson(sessionId, 'external_session_read', { provider: 'claude', sessionId: CLAUDE_ID })
  expect(await list()).toMatchObject([{ sessionId: CLAUDE_ID, live: true, status: 'busy', projectPath: elsewhere }])
  takeCards()
  // No transcript exists yet, so there are no messages, and the card names the session after its
  // folder.
  expect(await read()).toMatchObject({ live: true, messages: [] })
  expect(takeCards()).toMatchObject([{ input: { session: 'elsewhere' } }])
  writeClaudeSession(claudeHome, elsewhere)
  expect(await read()).toMatchObject({ live: true, title: 'What is a greeter?', messages: { length: 4 } })
  expect(takeCards()).toMatchObject([{ input: { session: 'What is a greeter?', folder: elsewhere } }])
  writeLines(join(claudeHome, 'agents.json'), [
    [{ cwd: elsewhere, startedAt: 1, kind: 'interactive', pid, sessionId: CLAUDE_ID }],
  ] as object[])
  const message = { provider: 'claude', sessionId: CLAUDE_ID, text: 'Hello' }
  // Refused although the person would allow it, because two programs must not continue one
  // conversation.
  await expect(call(sessionId, 'external_session_send', message)).rejects.toThrow('open in another program')

  decide('deny')
  await expect(callJson(await create('auto'), 'external_session_read', message)).rejects.toThrow('denied by user')
  decide('allow')
  // Makes the record writable for everyone. As the list names its provider, the error comes
  // through and does not turn into an entry.
  chmodSync(file, 0o666)
  await expect(list()).rejects.toThrow('not a private regular file')
  chmodSync(file, 0o644)
  // Another process may have got the id of one that was killed.
  for (const changes of [{ procStart: '1' }, { procStart: undefined }, { pid: pid + 1 }]) {
    publish(changes)
    // The session is still found through its transcript, so it is listed as resting and does not
    // vanish.
    expect(await list()).toMatchObject([{ live: false }])
  }
  // Restores a record that fits, so that the end of the process is the only thing that changes
  // next.
  publish({})
  // Listens before the kill, as an exit that came earlier would never be seen.
  const exit = once(child, 'exit')
  child.kill('SIGKILL')
  await exit
  expect(await list()).toMatchObject([{ live: false }])
  // A missing folder means that nothing runs, and is no error.
  rmSync(join(claudeHome, 'sessions'), { recursive: true })
  expect(await list()).toMatchObject([{ live: false }])
})

test('what follows from a message to another program is up to the session that sends it', async () => {
  vi.stubEnv('ANTHROPIC_API_KEY', 'sk-charged')
  vi.stubEnv('LOOMDESK_SECRET_PASSPHRASE', 'opens everything')
  const world = await openWorld()
  const { call, callJson, claudeHome, codexHome, create, decide, onEvent, project, takeCards } = world
  writeClaudeSession(claudeHome, project)
  const sessionId = await create('auto')
  const send = (provider: string, id: string) =>
    callJson(sessionId, 'external_session_send', { provider, sessionId: id, text: 'Test it' })

  const { answer } = await send('claude', CLAUDE_ID)
  // toEqual allows no further key in what the other agent reports.
  expect(JSON.parse(answer)).toEqual({ ran: 'npm test' })
  // Empties the cards with each use, so every expectation covers only the calls since the last
  // one.
  const seen = () => takeCards().map(({ toolName, input }) => [toolName, input])
  const command = ['run_commands', { commands: ['npm test'] }]
  // Two cards: one for the message itself, and one for the command that the other agent then
  // wanted to run.
  expect(seen()).toEqual([
    [
      'external_session_send',
      { session: 'What is a greeter?', program: 'Claude Code', folder: project, text: 'Test it' },
    ],
    command,
  ])
  // An edit in the own project is up to the mode.
  expect((await send('codex', CODEX_ID)).answer).toBe('accept and accept')
  // The first card is the one for the message. Codex had both its requests accepted, yet only the
  // command raised a card.
  expect(seen().slice(1)).toEqual([command])
  // Allows the message but denies the command, so that the refusal falls in the middle of the
  // turn.
  const stopListening = onEvent((event) => {
    if (event.kind === 'approval-requested') decide(event.payload.toolName === 'run_commands' ? 'deny' : 'allow')
  })
  await expect(send('claude', CLAUDE_ID)).rejects.toThrow('denied by user')
  await expect(send('codex', CODEX_ID)).rejects.toThrow('denied by user')
  // Two messages with two cards each.
  expect(seen()).toHaveLength(4)
  stopListening()
  // The refused turn ran under stricter settings. The thread must have its former ones back even
  // though the turn failed.
  const settings = readFileSync(join(codexHome, 'settings.json'), 'utf8')
  expect(JSON.parse(settings)).toMatchObject({ approvalPolicy: 'on-request', approvalsReviewer: 'auto_review' })

  decide('allow')
  const threads = await callJson(sessionId, 'external_session_list', { provider: 'codex', limit: 150 })
  expect(threads).toHaveLength(150)
  // Counted from 0, the last of 150 threads is number 149.
  expect(threads.at(-1)).toMatchObject({ title: 'Thread 149', projectPath: project, status: 'idle' })
  const thread = { provider: 'codex', sessionId: CODEX_ID, limit: 2 }
  const { turns, hasMore } = await callJson(sessionId, 'external_session_read', thread)
  expect(hasMore).toBe(true)
  // The last two turns, with the older one first.
  expect(turns.map((turn: { messages: object }) => turn.messages)).toEqual([
    [{ role: 'user', content: 'Question 2' }],
    [{ role: 'user', content: 'Question 3' }],
  ])
  // With no program to be found on the PATH, the error has to say what is missing.
  vi.stubEnv('PATH', '/nowhere')
  await expect(call(sessionId, 'external_session_read', thread)).rejects.toThrow('Codex CLI is not installed')
})
