/*
 * Runs whole sessions against a scripted model server and checks what a fork, a transition and a
 * handoff carry over. The scripts are keyed by the text of the prompt, and `asked` lists the
 * requests that reached the server, so the tests compare what the agent was really sent. A reply
 * that waits for `Infinity` keeps its turn running, which is how the tests get a session at work.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import { createRepository } from '../../../test/support/repository.ts'
import { MODEL } from '../../../test/support/sessionServices.ts'

/**
 * Copied artifacts get new ids, so these are blanked before two conversations are compared.
 * `replaceAll` throws on a pattern without the `g` flag.
 */
const ARTIFACT = /art_[\w-]+/g

test('a fork goes on from all finished turns as the agent had them, and its parent never notices', async () => {
  const world = await openAgentWorld()
  const { ask, asked, create, dataDir, invoke, readTexts, server } = world
  // The command prints 168,894 bytes, enough for its output to be kept as an artifact that the
  // conversation refers to.
  server.play({
    Print: [{ call: 'run_commands', input: { commands: ['seq 1 30000'] } }, 'Thirty thousand numbers.'],
    Wait: [['I wait.', { wait: Infinity }]],
    Again: ['Once more.'],
  })
  const parentId = await create()
  await ask(parentId, 'Print')
  await invoke('session:send', { sessionId: parentId, text: 'Wait' })
  // "Print" takes two requests, the tool call and the answer after it. The third belongs to
  // "Wait", so from here on the parent is in the middle of a turn.
  await expect.poll(() => asked().length).toBe(3)
  const fork = await invoke('session:fork', { sessionId: parentId })
  expect(fork).toMatchObject({ title: 'Print (fork)', state: 'idle', mode: 'yolo', marks: { continues: parentId } })

  await world.restart()
  expect(await readTexts(fork.id)).toEqual(['Print', 'Thirty thousand numbers.'])
  await ask(fork.id, 'Again')
  // Index 2 is the parent's request for "Wait", the last one the fork's for "Again". Without the
  // first message and the new prompt, both should hold the same finished turn.
  const [parent, child] = [asked()[2]!, asked().at(-1)!].map(({ body }) =>
    JSON.stringify((body.messages as unknown[]).slice(1, -1)),
  )
  expect(child?.replaceAll(ARTIFACT, 'art')).toBe(parent?.replaceAll(ARTIFACT, 'art'))
  const [artifact] = child?.match(ARTIFACT) ?? []
  // The fork owns its copy of the artifact, so deleting the parent below cannot take it away.
  expect(readdirSync(join(dataDir, 'sessions', fork.id, 'tool-artifacts'))).toContain(`${artifact}.json`)

  await invoke('session:delete', { sessionId: parentId })
  // Two prompts and two answers: the fork's own turn has joined the one it inherited.
  expect(await readTexts(fork.id)).toHaveLength(4)
})

test('what was handed on twice is still found in the first conversation, until the session is detached', async () => {
  const { ask, asked, create, invoke, server } = await openAgentWorld()
  // 36,000 characters, given as an answer in both sessions, so that the sentence about the door no
  // longer fits into what is handed on.
  const long = 'Many words. '.repeat(3000)
  server.play({
    Secret: ['The door is blue.'],
    Long: [long],
    Second: [long],
    'Which door': [{ call: 'search_history', input: { query: 'door is' } }, 'Blue.'],
    'And now': [{ call: 'search_history', input: { query: 'door is' } }, 'Nothing.'],
  })
  const firstId = await create()
  await ask(firstId, 'Secret')
  await ask(firstId, 'Long')
  const { id: secondId } = await invoke('session:handOff', { sessionId: firstId })
  await ask(secondId, 'Second')
  const third = await invoke('session:handOff', { sessionId: secondId })
  expect(third.handoff).toEqual({ fromSessionId: secondId, fromTitle: 'Second' })
  // Archiving both shows that the search still reaches sessions that were put away.
  for (const sessionId of [firstId, secondId]) await invoke('session:archive', { sessionId, archived: true })

  await ask(third.id, 'Which door')
  const [question, answer] = asked()
    .slice(-2)
    .map(({ body }) => JSON.stringify(body.messages))
  expect(question).toContain('[Handoff from the previous session: reference context, not a new request]')
  // As the sentence is missing here, the agent can have it from the search alone.
  expect(question).not.toContain('door is')
  // The newline appears as a backslash and an n because the messages were turned into JSON.
  expect(answer).toContain(`[previous session ${firstId}]\\nThe door is blue.`)

  await invoke('session:detachHandoff', { sessionId: third.id })
  await ask(third.id, 'And now')
  // Looks at the last message, the new search result. The earlier result with its marker is still
  // part of the conversation.
  expect(JSON.stringify((asked().at(-1)!.body.messages as unknown[]).at(-1))).not.toContain('[previous session')
})

test('a session that continues another one works as its new-session screen says, and only once that one rests', async () => {
  const { ask, create, invoke, project, readTexts, root, server } = await openAgentWorld()
  server.play({ Hello: ['Hi.'], Wait: [['I wait.', { wait: Infinity }]] })
  const parentId = await create('yolo')
  await ask(parentId, 'Hello')
  // The mode differs from the parent's "yolo" on purpose: the choice made on the screen has to
  // win.
  const input = { environmentId: 'local', mode: 'ask', transitionFromSessionId: parentId } as const
  const other = await invoke('session:create', { ...input, projectPath: root })
  expect(other).toMatchObject({ mode: 'ask', workspaceRoot: root, marks: { continues: parentId } })
  expect(await readTexts(other.id)).toEqual(['Hello', 'Hi.'])

  await invoke('session:send', { sessionId: parentId, text: 'Wait' })
  const sessions = await invoke('session:list')
  const early = invoke('session:transition', { sessionId: parentId, projectPath: project })
  await expect(early).rejects.toThrow('Cannot transition a running session')
  await expect(invoke('session:handOff', { sessionId: parentId })).rejects.toThrow('at work')
  // Both refusals come before anything is created, so the number of sessions stays the same.
  expect(await invoke('session:list')).toHaveLength(sessions.length)
})

test('a session that belongs to a board goes on nowhere else', async () => {
  const { create, invoke, project, sessions } = await openAgentWorld()
  const sessionId = await create()
  sessions.changes.set(sessionId, { role: 'flowboard' })
  await expect(invoke('session:fork', { sessionId })).rejects.toThrow('cannot be forked')
  const elsewhere = invoke('session:transition', { sessionId, projectPath: project })
  await expect(elsewhere).rejects.toThrow('cannot transition')
  expect(await invoke('session:list')).toHaveLength(1)
})

test('two conversations share a copy: no work leaves it while either agent writes, and it outlives the first', async () => {
  const { ask, invoke, project, server } = await openAgentWorld()
  createRepository(project, { 'a.txt': 'one\n' })
  server.play({ Hello: ['Hi.'], Write: [['I write.', { wait: Infinity }]] })
  const input = { projectPath: project, environmentId: 'local', createWorktree: true, worktreeBranch: 'loom/a' }
  const { id: parentId, worktreePath = '' } = await invoke('session:create', { ...input, ...MODEL })
  await ask(parentId, 'Hello')
  const fork = await invoke('session:fork', { sessionId: parentId })
  expect(fork).toMatchObject({ worktreePath, branch: 'loom/a' })
  // An uncommitted change, so that the shared copy holds work that could be lost.
  writeFileSync(join(worktreePath, 'a.txt'), 'two\n')

  await invoke('session:send', { sessionId: fork.id, text: 'Write' })
  await expect.poll(async () => (await invoke('session:get', { sessionId: fork.id }))?.state).toBe('running')
  // The parent itself rests. It is refused because the fork is writing in the same copy.
  await expect(invoke('worktree:bringBack', { sessionId: parentId })).rejects.toThrow('working')
  // Both go on offering to bring it back, and with one of them nothing is lost.
  for (const sessionId of [parentId, fork.id]) {
    expect(await invoke('worktree:findWork', { sessionId })).toMatchObject({ changes: 1 })
  }
  // The fork still uses the copy, so deleting the parent would put no copy at risk.
  expect(await invoke('worktree:findWorkOfDeleted', { sessionIds: [parentId] })).toMatchObject({ copies: 0 })
  // Removal is asked for, yet the folder has to stay as long as the fork works in it.
  await invoke('session:delete', { sessionId: parentId, removeWorktree: true })
  expect(readFileSync(join(worktreePath, 'a.txt'), 'utf8')).toBe('two\n')
})
