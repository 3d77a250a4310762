/*
 * Lets one session use the session tools on another, with scripted model replies, and checks what
 * comes back. `server.play` maps a prompt to the steps the model takes for it, `call` runs a tool
 * in the name of a session, and `invoke` goes through channels such as `session:get`. `takeCards`
 * hands over the permission requests gathered so far and clears them, so a check sees just those
 * since the last take. Each test opens its own tool user.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { makeSubSessionId } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { createRepository } from '../../../test/support/repository.ts'
import { openToolUser } from '../../../test/support/toolUser.ts'

/**
 * With `wait` the tool result carries the answer of the prompted session, so awaiting the call
 * also awaits that turn.
 */
const prompt = (sessionId: string, text: string) => ({ sessionId, text, wait: true })

test('a session that an agent starts may do and spend no more than its maker, and begins at once', async () => {
  // The default differs from the maker's mode `ask`, so the `ask` expected below cannot have come
  // from the default.
  const { call, create, invoke, project, readTexts, server, takeCards } = await openToolUser({ defaultMode: 'yolo' })
  server.play({ 'Write the tests': ['Written.'] })
  const sessionId = await create('ask')
  await invoke('session:setSpendLimit', { sessionId, spendLimitUsd: 2 })
  // No title is given, so the prompt itself becomes the title.
  const made = JSON.parse(await call(sessionId, 'session_create', { initialPrompt: 'Write the tests' }))
  expect(made).toMatchObject({ ok: true, title: 'Write the tests', projectPath: project, role: 'chat' })
  // Exactly one request is expected, and it states the project and the model although the call
  // left both out.
  const [card, ...others] = takeCards()
  expect(others).toEqual([])
  expect(card).toMatchObject({
    toolName: 'session_create',
    input: { initialPrompt: 'Write the tests', projectPath: project, modelId: 'pretend-large' },
  })
  const session = await invoke('session:get', { sessionId: made.sessionId })
  expect(session).toMatchObject({ mode: 'ask', spendLimitUsd: 2, parentSessionId: sessionId, origin: 'agent' })
  // The creating call does not hand over the reply, which may come later, hence the poll.
  await expect.poll(() => readTexts(made.sessionId)).toContain('Written.')
  const read = await call(sessionId, 'session_get', { sessionId: made.sessionId, includeMessages: true })
  expect(JSON.parse(read).recentMessages.at(-1)).toEqual({ role: 'assistant', text: 'Written.' })
})

test('a session that an agent starts in a copy gets a branch that is named after its task', async () => {
  const { call, create, invoke, project } = await openToolUser()
  createRepository(project, { 'a.txt': '' })
  const sessionId = await create('auto')
  const order = { title: 'Mend the cart', createWorktree: true, baseBranch: 'main' }
  const made = JSON.parse(await call(sessionId, 'session_create', order))
  const session = await invoke('session:get', { sessionId: made.sessionId })
  // The title ends up in lower case with hyphens, followed by six word characters, as in
  // `loom/mend-the-cart-x1y2z3`.
  expect(session).toMatchObject({ branch: expect.stringMatching(/^loom\/mend-the-cart-\w{6}$/), baseBranch: 'main' })
  // Nothing was changed in the copy, so its diff is empty.
  expect(await call(sessionId, 'review_worktree', { childSessionId: made.sessionId })).toContain('"diff":""')
})

test('an agent gets the answer of another session, but two that wait for each other do not', async () => {
  const { call, create, server } = await openToolUser()
  const [a, b] = [await create(), await create()]
  const load = { call: 'tool_search', input: { name: 'session_prompt', load: true } }
  // While a waits for the answer to "How many?", b loads the prompting tool and prompts a in
  // return. That would close the circle, so b's call has to come back at once for b to get to
  // "Seven."
  server.play({ 'How many?': [load, { call: 'session_prompt', input: prompt(a, 'You say') }, 'Seven.'] })
  expect(await call(a, 'session_prompt', prompt(b, 'How many?'))).toContain('Seven.')
  // The refusal reaches b's model as part of its next request, so its turn goes on instead of
  // failing.
  expect(JSON.stringify(server.requests.at(-1)?.body)).toContain('That session waits for you')
  await expect(call(a, 'session_prompt', prompt(a, 'Me'))).rejects.toThrow('your own session')
})

test('sessions that prompt each other come to an end, until a person writes to them', async () => {
  const { ask, call, create, server } = await openToolUser()
  const [a, b] = [await create(), await create()]
  server.play({ Thanks: ['Thanks.'], Hello: ['Hello.'] })
  // Three prompts make up the chain: a to b, b to a, a to b. Each is awaited, so the next one
  // starts from a session that was itself prompted by an agent. The fourth is refused.
  for (const [from, to] of [
    [a, b],
    [b, a],
    [a, b],
  ] as const)
    await call(from, 'session_prompt', prompt(to, 'Thanks'))
  await expect(call(b, 'session_prompt', prompt(a, 'Thanks'))).rejects.toThrow('already gone through 3 sessions')
  // Starting a new session counts as a further step too, or the chain could go on through fresh
  // sessions.
  await expect(call(b, 'session_create')).rejects.toThrow('already gone through 3 sessions')
  // A message from a person starts the count anew, so the very prompt refused above now goes
  // through.
  await ask(b, 'Hello')
  await call(b, 'session_prompt', prompt(a, 'Thanks'))
})

test('what an agent asked of a busy session that is stopped waits in its mailbox, also after quitting', async () => {
  const { call, create, invoke, restart, server } = await openToolUser()
  const [asking, busy] = [await create(), await create()]
  const readMailbox = async () => (await invoke('session:mailbox', { sessionId: busy })).map(({ text }) => text)
  // This turn never ends by itself, so the session stays busy until it is stopped.
  server.play({ Work: [['Working', { wait: Infinity }]] })
  const askWhileBusy = async (text: string) => {
    await invoke('session:send', { sessionId: busy, text: 'Work' })
    // Without `wait` the call returns while the other session is still at work, which leaves the
    // request unbegun.
    await call(asking, 'session_prompt', { sessionId: busy, text })
  }
  await askWhileBusy('Mend the cart')
  await invoke('session:stop', { sessionId: busy })
  // The request is put into the mailbox in the background, so it may arrive only after the stop
  // has returned.
  await expect.poll(readMailbox).toEqual(['Mend the cart'])
  await askWhileBusy('Test the cart')
  // Nothing stops the session explicitly this time: quitting does. The mailbox is then read
  // without a poll, so the second request must be stored before the restart is over.
  await restart()
  expect(await readMailbox()).toEqual(['Mend the cart', 'Test the cart'])
})

test('whoever reaches a session that may do more, or one of another project, needs the person', async () => {
  const { call, create, decide, invoke, root, takeCards } = await openToolUser()
  const elsewhere = join(root, 'elsewhere')
  mkdirSync(elsewhere)
  const [caller, equal, freer, foreign] = [
    await create('auto'),
    await create('auto'),
    await create('yolo'),
    await create('auto', elsewhere),
  ]
  await invoke('session:rename', { sessionId: foreign, title: 'Secret plans' })
  const listed = async (input = {}) =>
    JSON.parse(await call(caller, 'session_list', input)).map(({ id }: { id: string }) => id)
  // Neither the caller itself nor the session of the other project is listed. The order is left
  // open, hence the sorting.
  expect((await listed()).toSorted()).toEqual([equal, freer].toSorted())
  await call(caller, 'session_get', { sessionId: equal })
  expect(takeCards()).toEqual([])
  expect(await listed({ allProjects: true })).toContain(foreign)
  await call(caller, 'session_get', { sessionId: foreign })
  // Listing all projects and reading the foreign session each ask once. The second card shows
  // title and folder in place of the bare id.
  expect(takeCards().map(({ toolName, input }) => [toolName, input])).toEqual([
    ['session_list', { allProjects: true }],
    ['session_get', { session: 'Secret plans', folder: elsewhere }],
  ])

  decide('allow_always')
  const send = (from: string, sessionId: string) => call(from, 'session_send_message', { sessionId, text: 'Look' })
  await send(caller, equal)
  // Drops whatever the first message asked, so the check below covers the second message alone.
  takeCards()
  await send(caller, equal)
  expect(takeCards()).toEqual([])
  // The lasting permission given for `equal` must not cover the other two, so both ask again and
  // now meet a denial.
  decide('deny')
  await expect(send(caller, freer)).rejects.toThrow('denied')
  await expect(send(caller, foreign)).rejects.toThrow('denied')
  // An agent that works for a chat has limits that the other session lacks, so it asks in any mode.
  const worker = makeSubSessionId(freer, 'worker')
  await expect(send(worker, equal)).rejects.toThrow('denied')
  await expect(call(worker, 'session_create')).rejects.toThrow('denied')
  // One card for each denied call: to `freer`, to `foreign`, and the worker's two.
  expect(takeCards()).toHaveLength(4)

  const read = async (from: string, input = {}) => JSON.parse(await call(from, 'session_read_messages', input)).count
  // Only the caller's two messages arrived, as the worker's was denied. Reading them from outside
  // leaves them unread: `equal` still gets 2 afterwards, then 0, and 2 again once read ones are
  // included.
  expect(await read(caller, { sessionId: equal })).toBe(2)
  expect([await read(equal), await read(equal), await read(equal, { includeRead: true })]).toEqual([2, 0, 2])
})

test('messages that are too long for one answer stay unread until the next one', async () => {
  const { call, create } = await openToolUser()
  const [a, b] = [await create('auto'), await create('auto')]
  for (const word of ['one', 'two', 'three']) {
    // Two texts make 80,000 characters and still fit into one answer; the third would make 120,000
    // and does not.
    await call(a, 'session_send_message', { sessionId: b, text: word.padEnd(40_000, '.') })
  }
  const read = async () => {
    const { messages, leftOut } = JSON.parse(await call(b, 'session_read_messages'))
    return [messages.map(({ text }: { text: string }) => text.replace(/\.+$/, '')), leftOut]
  }
  // `leftOut` counts what is still to come and is missing when nothing is. Had the first read
  // marked all three as read, the second would be empty.
  expect([await read(), await read()]).toEqual([
    [['one', 'two'], 1],
    [['three'], undefined],
  ])
})
