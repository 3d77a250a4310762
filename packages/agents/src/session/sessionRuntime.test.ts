/*
 * Runs whole sessions against a scripted model and checks what the model was sent, what the
 * conversation holds and how each run ends. A test hands `openSession` one list of chunks for each
 * answer, and the answers are used up in order, one for each request, retries included. From there
 * it reads `handler.requests` for what went out, `events` for what listeners heard, and the run's
 * result or `getMessages()` for what stayed. Indexes into `requests` therefore count across all
 * the runs of a session. Most failures and stops come back as a `finishReason` of a resolved run,
 * so a rejected promise marks misuse, a failed closing or a broken command.
 */
import { type AgentTool, formatModePrompt, type ProviderConfig, type ProviderMessage } from '@loomdesk/engine-shared'
import { expect, test, vi } from 'vitest'
import type { SessionExtension } from '../extensions/types.ts'
import { ReliabilityExecutor } from '../model/index.ts'
import type { AgentRuntimeHooks } from '../runtime/types.ts'
import { openSession, outline, tool } from './openSession.fixture.ts'
import { fail, requestTool, type ScriptedChunks, ScriptedHandler } from './scriptedHandler.fixture.ts'
import type { DecideOnMistakes } from './mistakeTracker.ts'
import type { SessionStreamListener } from './sessionRuntime.ts'

/**
 * Never settles. As a chunk it holds an answer open and as a tool result it keeps the tool
 * running, so a run that meets it can end only by being stopped.
 */
const forever = new Promise<never>(() => {})
const look = tool('look', async () => 'seen')

test('signed reasoning goes back to the model, also after the conversation was stored and loaded', async () => {
  // The text and its signature arrive as two chunks, the second with empty text. They have to come
  // together in one `thinking` block, which is what the expectation below compares.
  const reasoning = { type: 'reasoning', reasoning: 'Look first.' } as const
  const signature = { type: 'reasoning', reasoning: '', signature: 'signed' } as const
  const first = openSession([[reasoning, signature, requestTool('look')], ['Done.']], { tools: [look] })
  await first.session.run('Look')

  // The round trip through JSON leaves nothing but plain data. A signature kept beside the
  // messages, tied to the identity of the objects, would be lost here.
  const stored = JSON.parse(JSON.stringify(first.session.getMessages())) as ProviderMessage[]
  const second = openSession([['Again.']], { tools: [look] })
  second.session.restore(stored)
  await second.session.continue('And now?')

  const thinking = { type: 'thinking', thinking: 'Look first.', signature: 'signed' }
  // The first session's request 1 follows the tool result, and the second session's request 0
  // follows the restore. In both, message 0 is the person's and message 1 the answer with the
  // reasoning.
  for (const request of [first.handler.requests[1], second.handler.requests[0]]) {
    expect(request?.messages[1]?.content).toEqual([thinking, expect.objectContaining({ type: 'tool_use' })])
  }
})

test('calls that a server numbers from the start in each answer keep their own results', async () => {
  const echo = tool('echo', async (input) => input)
  // Both answers give their call the id `call_0`, with the inputs `one` and `two`. Were the id
  // kept for both, the results of the two calls could not be told apart.
  const answers = ['one', 'two'].map((word) => [requestTool('echo', word, 'call_0')])
  const first = openSession([...answers, ['Done.']], { tools: [echo] })
  await first.session.run('Echo')
  const ended = first.events.flatMap((event) =>
    event.type === 'content_end' && event.contentType === 'tool' ? [event.toolCallId] : [],
  )
  // The first call keeps its id and the second gets a suffix. The renamed id links call and result
  // within the conversation, while `provider_call_id` remembers what the server had called it.
  expect(ended).toEqual(['call_0', expect.stringMatching(/^call_0_/)])

  const stored = JSON.parse(JSON.stringify(first.session.getMessages())) as ProviderMessage[]
  const second = openSession([['Again.']], { tools: [echo] })
  second.session.restore(stored)
  await second.session.continue('And now?')
  // Messages 0 to 2 are the prompt, the first call and its result, so 3 and 4 are the second call
  // and its result. The session is a new one, so the pairing must come from the stored messages
  // alone.
  expect(second.handler.requests[0]?.messages.slice(3, 5)).toMatchObject([
    { content: [{ id: ended[1], provider_call_id: 'call_0' }] },
    { content: [{ tool_use_id: ended[1], content: 'two' }] },
  ])
})

test('what a conversation holds stays the same objects, so that whoever stores it writes only what is new', async () => {
  const { session } = openSession([[requestTool('look')], ['One.'], ['Two.']], { tools: [look] })
  const loaded: ProviderMessage[] = [{ id: 'm1', role: 'user', content: 'Hello' }]
  session.restore(loaded)
  for (const message of ['Look', 'And now?']) {
    const before = session.getMessages()
    await session.continue(message)
    // `toBe` compares identity, so an equal copy fails. The second pass also covers the messages
    // that the first run added, and that run called a tool, so results are held to the same rule.
    for (const [index, known] of before.entries()) expect(session.getMessages()[index]).toBe(known)
  }
})

test('a stop keeps the text so far and does not wait for a tool, and the conversation goes on', async () => {
  const hang = tool('hang', () => forever)
  const answers = [['Half an ', forever], [requestTool('hang')], ['Done.']]
  const { session, handler, events } = openSession(answers, { tools: [hang] })
  // Stops the first run at its first text and the second at its tool call. The listener stays
  // subscribed and so acts in the third run too, which is why only the request of that run is
  // examined.
  session.subscribeEvents((event) => {
    if (event.type === 'content_start') session.abort('enough')
  })

  await expect(session.run('Write')).resolves.toMatchObject({ finishReason: 'aborted' })
  expect(session.getMessages().at(-1)).toMatchObject({
    content: [{ type: 'text', text: 'Half an ' }],
    metadata: { interrupted: true },
  })
  // The tool's promise never settles, so this line would time out if the stop waited for the tool.
  await expect(session.continue('Hang')).resolves.toMatchObject({ finishReason: 'aborted', iterations: 1 })
  expect(events.at(-1)).toMatchObject({ type: 'done', reason: 'aborted' })

  await session.continue('Go on')
  // The stopped call has been given a failed result, so no call stands without an answer when the
  // conversation goes on. The half-finished text is also sent back as it stood.
  expect(outline(handler.requests[2]?.messages)).toEqual([
    'user: Write',
    'assistant: Half an ',
    'user: Hang',
    'assistant: call_hang()',
    'user: call_hang failed',
    'user: Go on',
  ])
})

test('a tool that outlives its run does not bring the old conversation back', async () => {
  // Two gates set the order: `answer` holds the first run open until the tool has begun, and
  // `work` holds the tool until the second run is over.
  const answer = Promise.withResolvers<void>()
  const work = Promise.withResolvers<string>()
  const slow = tool('slow', () => work.promise)
  const { session, handler } = openSession([[answer.promise, 'One'], ['Two']], { tools: [slow] })
  const run = session.run('First')
  await expect.poll(() => handler.requests).toHaveLength(1)
  const result = session.executeExternalTool('slow', {})
  // Lets the pending promise callbacks run, so that the tool call is under way before the first
  // answer is released.
  await new Promise(setImmediate)
  answer.resolve()
  await run
  await session.continue('Second')
  work.resolve('late')
  await expect(result).resolves.toBe('late')
  // The tool began when the conversation held only `First`. Writing back the state from that
  // moment would drop the second exchange.
  expect(outline(session.getMessages())).toEqual(['user: First', 'assistant: One', 'user: Second', 'assistant: Two'])
})

test('approvals are asked one after the other, and one that comes after a stop starts nothing', async () => {
  const execute = vi.fn<AgentTool['execute']>()
  const asked: { toolName: string; answer: (isApproved: boolean) => void }[] = []
  const { session } = openSession([[requestTool('first'), requestTool('second')]], {
    tools: [tool('first', execute), tool('second', execute)],
    maxParallelToolCalls: 2,
    toolPolicies: { '*': { autoApprove: false } },
    requestToolApproval: ({ toolName }) =>
      new Promise((resolve) => {
        asked.push({ toolName, answer: (approved) => resolve({ approved }) })
      }),
  })
  const run = session.run('Write')

  // Two calls may run in parallel here, yet only the first question is out. The second appears
  // after the first has been answered.
  await expect.poll(() => asked.map(({ toolName }) => toolName)).toEqual(['first'])
  asked[0]?.answer(true)
  await expect.poll(() => asked).toHaveLength(2)
  session.abort()
  await expect(run).resolves.toMatchObject({ finishReason: 'aborted' })
  // This approval arrives after the run has ended. The turn of the event loop that follows gives a
  // wrongly started tool the time to show itself.
  asked[1]?.answer(true)
  await new Promise(setImmediate)
  // Both tools share `execute`, so the first, approved before the stop, has not run either: no
  // call started while another of the same answer still waited for its approval.
  expect(execute).not.toHaveBeenCalled()
})

test('a busy provider is asked again, which people are told, a wrong key is not', async () => {
  // The clock waits for nothing and its random part is 0, so retries follow at once and the test
  // does not depend on real delays.
  const executor = new ReliabilityExecutor({ clock: { now: Date.now, random: () => 0, wait: async () => {} } })
  const answers = [[fail('Busy', 503)], ['Hello'], [fail('Wrong key', 401)]]
  const { session, handler, events } = openSession(answers, {}, { executor })
  await expect(session.run('Hi')).resolves.toMatchObject({ text: 'Hello' })

  const retry = { kind: 'provider_retry', attempt: 1, providerId: 'provider', error: 'Busy' }
  const notices = events.filter(({ type }) => type === 'notice')
  expect(notices).toMatchObject([{ message: 'provider-retrying', metadata: retry }])
  // The failed attempt left no text behind, so listeners see one beginning although two requests
  // were made.
  expect(events.filter(({ type }) => type === 'content_start')).toMatchObject([{ text: 'Hello' }])

  await expect(session.continue('Hi')).resolves.toMatchObject({ finishReason: 'error', text: 'Wrong key' })
  // Two requests belong to the first message, 503 and then the answer, and one to the second. A
  // retry after the 401 would make it four.
  expect(handler.requests).toHaveLength(3)
})

test('trouble at one service takes no retries from another of the same type', async () => {
  // One executor serves both sessions, so whatever it remembers of failures is shared unless it is
  // kept apart by `accountId`, which `SessionModels` passes to it ahead of the base URL and the
  // provider.
  const executor = new ReliabilityExecutor({ clock: { now: Date.now, random: () => 0, wait: async () => {} } })
  const busy = [fail('Busy', 503)]
  const down = openSession(
    Array.from({ length: 20 }, () => busy),
    { accountId: 'a' },
    { executor },
  )
  // The totals after each message: the first three messages cost five requests each, one attempt
  // and four retries. The fourth adds just one, from 15 to 16, because by then the executor grants
  // this account no more retries.
  for (const requests of [5, 10, 15, 16]) {
    // Each message comes after the failure of the one before.
    // oxlint-disable-next-line no-await-in-loop
    await down.session.continue('Hi')
    expect(down.handler.requests).toHaveLength(requests)
  }
  // Account `b` fails once and needs one retry to reach `Hello`. If it shared the state of account
  // `a`, the run would end with `Busy`.
  const { session } = openSession([busy, ['Hello']], { accountId: 'b' }, { executor })
  await expect(session.continue('Hi')).resolves.toMatchObject({ text: 'Hello' })
})

test('a message typed while a tool runs is in the next request once, behind the result', async () => {
  const waiting: ProviderMessage[] = []
  const typed: ProviderMessage = { role: 'user', content: 'Also the tests', metadata: { clientMessageId: 'mine' } }
  // The message is queued from inside the tool, so it is certain to arrive after the first request
  // and before the second.
  const slow = tool('slow', async () => waiting.push(typed))
  const { session, handler } = openSession([[requestTool('slow')], ['Done.']], {
    tools: [slow],
    // `shift` hands the message out once and then gives `undefined`, so a second copy could come
    // only from the session itself.
    consumePendingUserMessage: async () => waiting.shift(),
  })
  await session.run('Fix it')

  const conversation = ['user: Fix it', 'assistant: call_slow()', 'user: call_slow', 'user: Also the tests']
  expect(outline(handler.requests[1]?.messages)).toEqual(conversation)
  expect(outline(session.getMessages())).toEqual([...conversation, 'assistant: Done.'])
  // `toEqual` allows no further keys, so the sender's own id is still there to recognise the
  // message by, and nothing has been added to it.
  expect(session.getMessages()[3]?.metadata).toEqual({ clientMessageId: 'mine' })
})

test('pending input that the user did not write fails the run', async () => {
  const { session } = openSession([['Done.']], {
    consumePendingUserMessage: async () => ({ role: 'assistant', content: 'Hello' }),
  })
  // The hook's wrong answer ends the run with the error as its text. The promise still resolves.
  const text = 'Pending input must contain one user message'
  await expect(session.run('Hi')).resolves.toMatchObject({ finishReason: 'error', text })
})

const hookNames = ['beforeRun', 'beforeModel', 'afterModel', 'beforeTool', 'afterTool', 'afterRun', 'onEvent'] as const

test.each(hookNames)('a hook %s that fails neither leaves the run open nor blocks the session', async (name) => {
  let isBroken = true
  // The computed key gives each case one hook, which fails as long as `isBroken` is set.
  const hooks: AgentRuntimeHooks = {
    [name]: async () => {
      if (isBroken) throw new Error('Broken hook')
    },
  }
  // How many answers the first run uses may depend on where its hook fails, so there are enough
  // for the second run to complete in each case.
  const answers: ScriptedChunks[] = [[requestTool('look')], ['Done.'], ['Done.'], ['Done.']]
  const { session, events } = openSession(answers, { tools: [look], hooks })

  // The reason is not fixed, since it may differ from hook to hook. What counts is that the last
  // event is a `done` with the same reason as the result.
  const { finishReason } = await session.run('Look')
  expect(events.at(-1)).toMatchObject({ type: 'done', reason: finishReason })
  isBroken = false
  await expect(session.continue('Again')).resolves.toMatchObject({ finishReason: 'completed' })
})

test('a listener that fails harms neither the run nor the other listeners', async () => {
  const { session } = openSession([['Hello']])
  // Subscribed before the working listener, so an error that escaped from here would keep the
  // events from reaching `later`.
  session.subscribeEvents(() => {
    throw new Error('Broken listener')
  })
  const later = vi.fn<SessionStreamListener>()
  session.subscribeEvents(later)
  await expect(session.run('Hi')).resolves.toMatchObject({ finishReason: 'completed', text: 'Hello' })
  expect(later).toHaveBeenLastCalledWith(expect.objectContaining({ type: 'done' }))
})

test('an agent that repeats itself is told so, then stopped, and both it and people learn why', async () => {
  const execute = vi.fn<AgentTool['execute']>()
  // The keys change order from call to call, while the values stay the same. The calls count as
  // identical only if the comparison ignores the order of keys.
  const repeated = Array.from({ length: 4 }, (_, index) => [
    requestTool('look', index % 2 ? { a: 1, b: 2 } : { b: 2, a: 1 }, `call_${index}`),
  ])
  const { session, handler, events } = openSession([...repeated, ['Sorry.']], {
    tools: [tool('look', execute)],
    loopDetection: { softThreshold: 2, hardThreshold: 4 },
  })

  const result = await session.run('Look')
  expect(result).toMatchObject({ finishReason: 'mistake_limit', iterations: 4 })
  expect(events.at(-1)).toMatchObject({ type: 'done', reason: 'mistake_limit' })
  expect(events.filter(({ type }) => type === 'notice')).toMatchObject([{ reason: 'tool_execution_failed' }])
  // The second call draws the hint and still runs. The fourth reaches the hard threshold and is
  // stopped before it runs, which leaves three executions in four iterations.
  expect(execute).toHaveBeenCalledTimes(3)
  // Request 2 is the first one after two identical calls, and the hint is its last message.
  expect(outline(handler.requests[2]?.messages).at(-1)).toBe(
    'user: Detected 2 consecutive identical calls to `look`; consider trying a different approach.',
  )

  const stop = /^user: Stopped after 6\/6 .* Error: Detected 4 .* Session state was preserved\./
  expect(outline(result.messages).at(-1)).toMatch(stop)
  // The hint went into the request but not into the conversation. The reason for the stop, in
  // contrast, is stored, so that the model can read it later.
  expect(outline(result.messages).filter((line) => line.includes('different approach'))).toEqual([])
  await session.continue('Why?')
  // The stopped run made requests 0 to 3, so request 4 belongs to `Why?`. That question is its
  // last message and the reason for the stop stands just before it.
  expect(outline(handler.requests[4]?.messages).at(-2)).toMatch(stop)
})

test('an agent that waits for work is not taken for one that repeats itself, also with a tool loaded meanwhile', async () => {
  const wait: AgentTool = {
    ...tool('wait', async () => 'still working'),
    declaration: { owner: 'application', effects: ['read'], waitsForWork: true },
  }
  // `wait` does not exist when the run starts, so its `waitsForWork` has to be looked up among the
  // tools as they are during the run.
  const load = tool('load', async () => session.addTools([wait]))
  // Five identical calls pass the hard threshold of 4. Without the declaration, the fourth would
  // end the run.
  const waiting = Array.from({ length: 5 }, (_, index) => [requestTool('wait', {}, `call_${index}`)])
  const { session } = openSession([[requestTool('load', {})], ...waiting, ['It has ended.']], {
    tools: [load],
    loopDetection: { softThreshold: 2, hardThreshold: 4 },
  })
  await expect(session.run('Wait')).resolves.toMatchObject({ finishReason: 'completed', text: 'It has ended.' })
})

test('an agent whose calls fail again and again is stopped, unless someone decides otherwise', async () => {
  const broken = tool('broken', async () => {
    throw new Error('No such file')
  })
  // Each call has another input, so it is the count of failures that stops the run and not the
  // detection of repeated calls.
  const failing = Array.from({ length: 4 }, (_, index) => [requestTool('broken', { index }, `call_${index}`)])
  // Failures 1 and 2 reach the limit of 2, and the answer `continue` starts the count afresh.
  // Failures 3 and 4 reach it again, and now the callback rejects, which counts as a decision to
  // stop.
  const onMistakeLimit = vi
    .fn<DecideOnMistakes>()
    .mockResolvedValueOnce({ action: 'continue' })
    .mockRejectedValue(new Error('Give up'))
  const { session } = openSession([...failing, ['Done.']], {
    tools: [broken],
    maxConsecutiveMistakes: 2,
    onMistakeLimit,
  })
  const { finishReason, messages, iterations } = await session.run('Read')
  expect({ finishReason, iterations }).toEqual({ finishReason: 'mistake_limit', iterations: 5 })
  // The message names iteration 4, where the last failure fell, while the result counts 5. The
  // text of the rejection is given as the decision.
  expect(outline(messages).at(-1)).toContain('at iteration 4. Error: No such file Decision: Give up')
})

test.each([
  ['a person', true, 'completed'],
  ['a rule', undefined, 'mistake_limit'],
])('an agent that %s refuses call after call ends as it should', async (_, refusedByPerson, finishReason) => {
  // Three refusals, exactly as many as `maxConsecutiveMistakes` allows. The inputs differ, so
  // repetition plays no part.
  const calls = Array.from({ length: 3 }, (_unused, index) => [requestTool('look', { index }, `call_${index}`)])
  const { session } = openSession([...calls, ['As you wish.']], {
    tools: [look],
    toolPolicies: { '*': { autoApprove: false } },
    // A refusal marked `refusedByPerson` is not counted as a mistake, so the run gets to its
    // fourth answer. Without the mark, the third refusal ends it.
    requestToolApproval: async () => ({ approved: false, refusedByPerson }),
    maxConsecutiveMistakes: 3,
  })
  await expect(session.run('Look')).resolves.toMatchObject({ finishReason })
})

test('a run begins a new conversation, a further message goes on with the old one', async () => {
  const { session, handler } = openSession([['1'], ['2'], ['3']])
  await session.run('a')
  await session.continue('b')
  // The three are `a`, the answer `1` and `b`.
  expect(handler.requests[1]?.messages).toHaveLength(3)
  const conversationId = session.getConversationId()
  await session.run('c')
  expect(outline(handler.requests[2]?.messages)).toEqual(['user: c'])
  expect(session.getConversationId()).not.toBe(conversationId)
})

test('another conversation stops the run, which then adds nothing to it', async () => {
  const { session, handler } = openSession([['Half an ', forever], ['Fine.']])
  const run = session.run('Write')
  // The run must have reached the model before the conversation is replaced, or there would be no
  // half-finished answer to keep out.
  await expect.poll(() => handler.requests).toHaveLength(1)
  session.restore([{ role: 'user', content: 'Another task' }])
  await expect(run).resolves.toMatchObject({ finishReason: 'aborted' })
  await session.continue('Begin')
  expect(outline(session.getMessages())).toEqual(['user: Another task', 'user: Begin', 'assistant: Fine.'])
})

test('a session has one run at a time and closes once, after a stopped run', async () => {
  // Closing fails the first time and works from then on, which shows whether a failed shutdown can
  // be repeated.
  const dispose = vi.fn<() => Promise<void>>().mockRejectedValueOnce(new Error('Still busy')).mockResolvedValue()
  const extension = { name: 'extension', dispose: vi.fn<() => Promise<void>>().mockResolvedValue() }
  const { session, handler } = openSession([[forever]], { extensions: [extension] })
  Object.assign(handler, { dispose })

  const run = session.run('Hi')
  await expect(session.run('Hi')).rejects.toThrow('SessionRuntime state is "running"; call canStartRun() first')
  await expect(session.shutdown()).rejects.toThrow('SessionRuntime.shutdown called while a run is in progress')
  // The handler is opened with the first request. Without one there would be no connection to
  // close, and `Still busy` would not come up.
  await expect.poll(() => handler.requests).toHaveLength(1)
  session.abort()
  // After `abort`, shutdown no longer refuses because of the run, although nobody has awaited it
  // yet.
  await expect(session.shutdown()).rejects.toThrow('Still busy')
  await expect(run).resolves.toMatchObject({ finishReason: 'aborted' })

  await Promise.all([session.shutdown(), session.shutdown()])
  await session.shutdown()
  // One failed and one successful closing. The two simultaneous shutdowns share a single attempt,
  // and the one after them does nothing.
  expect(dispose).toHaveBeenCalledTimes(2)
  expect(extension.dispose).toHaveBeenCalledTimes(1)
  await expect(session.run('Hi')).rejects.toThrow('SessionRuntime.run called after shutdown')
})

test('an agent stops with its parent, whose extensions it leaves alone', async () => {
  const parent = new AbortController()
  const extension = { name: 'extension', dispose: vi.fn<() => Promise<void>>().mockResolvedValue() }
  const config = { abortSignal: parent.signal, extensions: [extension] }
  const { session, handler } = openSession([[forever]], config, { ownsExtensions: false })
  const run = session.run('Task')
  await expect.poll(() => handler.requests).toHaveLength(1)
  parent.abort()
  await expect(run).resolves.toMatchObject({ finishReason: 'aborted' })
  // The parent has already stopped, so no iteration begins, but the message is kept together with
  // its image and file.
  const another = { userMessage: 'Another', userImages: ['AAAA'], userFiles: ['a.txt'] }
  await expect(session.run(another)).resolves.toMatchObject({ finishReason: 'aborted', iterations: 0 })
  expect(outline(session.getMessages())).toEqual(['user: Another, image, file'])
  await session.shutdown()
  expect(extension.dispose).not.toHaveBeenCalled()
})

test('the provider learns everything that the session has chosen, and a new choice makes a new connection', async () => {
  const configs: ProviderConfig[] = []
  const createHandler = async (config: ProviderConfig) => {
    configs.push(config)
    return new ScriptedHandler(['Hello'], ['Hello'])
  }
  // These settings belong to another `providerId`, so `buildHandlerConfig` leaves them out
  // entirely. Otherwise the key of one provider would be sent to another.
  const other = { providerId: 'other', apiKey: 'of another provider' }
  const { session } = openSession(
    [],
    { sessionId: 's1', temperature: 0, maxTokensPerTurn: 100, apiTimeoutMs: 5, thinking: false, providerConfig: other },
    { createHandler },
  )
  await session.run('Hi')
  // `temperature: 0` and `thinking: false` must survive, since only `undefined` means that nothing
  // was chosen. `toEqual` treats keys that are `undefined` as absent.
  expect(configs).toEqual([
    {
      providerId: 'provider',
      modelId: 'model',
      temperature: 0,
      maxOutputTokens: 100,
      timeoutMs: 5,
      thinking: false,
      cacheScopeId: 's1',
    },
  ])

  // The same model again changes nothing, so the second run uses the first connection, whose
  // handler has two answers for that reason. Four runs thus make three connections.
  session.updateConnection({ modelId: 'model' })
  await session.continue('Hi')
  session.updateConnection({ apiKey: 'new' })
  await session.continue('Hi')
  // The key is given as `undefined` on purpose: the last connection is to be made without the
  // earlier `new`.
  session.updateConnection({ modelId: 'large', apiKey: undefined }, true)
  await expect(session.continue('Hi')).resolves.toMatchObject({ model: { id: 'large' } })
  expect(configs.map(({ modelId, apiKey }) => [modelId, apiKey])).toEqual([
    ['model', undefined],
    ['model', 'new'],
    ['large', undefined],
  ])
})

test('tools come and go by name, also while the agent works', async () => {
  const late = tool('late', async (_, { metadata }) => metadata?.projectId)
  const add = tool('add', async () => {
    // Offers `late` twice and a second `look`. The names stay unique, and the call at the end
    // answers `project`, so the first `late` has won over the one that would say `seen`.
    session.addTools([late, tool('late', look.execute), tool('look', late.execute)])
    // Returns the names that were really removed, hence `['add']` without `unknown`. The tool
    // removes itself while it runs, and its result is still recorded.
    return session.removeTools(['add', 'unknown'])
  })
  const config = { tools: [look, add], toolContextMetadata: { projectId: 'project' } }
  const { session, handler } = openSession([[requestTool('add')], ['Done.']], config)
  const { toolCalls } = await session.run('Add')
  expect(toolCalls).toMatchObject([{ name: 'add', input: {}, output: ['add'], error: undefined }])
  expect(handler.requests.map(({ tools }) => tools)).toEqual([
    ['look', 'add'],
    ['look', 'late'],
  ])
  expect(session.listTools().map(({ name }) => name)).toEqual(['look', 'late'])
  await expect(session.executeExternalTool('late', {})).resolves.toBe('project')
})

test('tools know what a turn is about until the next one, also when it is tried again', async () => {
  const tell = tool('tell', async (_, { metadata }) => metadata)
  // Two answers for each of three runs, a call and an ending, in one flat list.
  const answers = Array.from({ length: 3 }, () => [[requestTool('tell')], ['Done.']]).flat()
  const config = { tools: [tell], toolContextMetadata: { projectId: 'project' } }
  const { session } = openSession(answers, config)
  const turn = { userMessage: 'Check', toolContextMetadata: { check: 1 } }
  for (const [run, told] of [
    [() => session.continue(turn), { projectId: 'project', check: 1 }],
    [() => session.retry(), { projectId: 'project', check: 1 }],
    [() => session.continue('Go on'), { projectId: 'project' }],
  ] as const) {
    expect((await run()).toolCalls).toMatchObject([{ output: told }])
    // A call from outside a run gets the session's own metadata alone, even right after a turn
    // that had added `check`.
    await expect(session.executeExternalTool('tell', {})).resolves.toEqual({ projectId: 'project' })
  }
})

test('a command of an extension answers by itself or asks the agent something else', async () => {
  const extension: SessionExtension = {
    name: 'commands',
    setup(api) {
      api.registerCommand({ name: 'say', handler: (input) => `You said ${input}` })
      api.registerCommand({ name: 'ask', handler: (input) => ({ submitPrompt: `Explain ${input}` }) })
      api.registerCommand({ name: 'break', handler: () => Promise.reject(new Error('Broken')) })
    },
  }
  const onMessagesChanged = vi.fn<() => Promise<void>>().mockResolvedValue()
  const { session, handler } = openSession([['Sure.']], { extensions: [extension], onMessagesChanged })

  // The mode wrapping surrounds the typed text, so the session has to find `/say a b` inside it.
  // The name is then `say` and the input `a b`.
  const reply = await session.run(formatModePrompt('/say a b', 'act'))
  expect(reply).toMatchObject({ text: 'You said a b', iterations: 0, finishReason: 'completed' })
  expect(reply.messages.map(({ role }) => role)).toEqual(['user', 'assistant'])
  expect(onMessagesChanged).toHaveBeenCalledTimes(2)

  // `$&` stands for the matched text in a JavaScript replacement string. It must reach the prompt
  // unchanged, so the command's answer may not be inserted as such a pattern.
  const userMessage = formatModePrompt('A note of the host.\n\n/ask $&', 'plan')
  // The message begins with a note of the host, so the command is recognised by `typedText`. Only
  // that part is exchanged for the new prompt, and the note and the mode notice stay around it.
  const { messages } = await session.continue({ userMessage, typedText: '/ask $&' })
  // Request 0 is the first of the session, which also shows that `/say` never went to the model.
  expect(outline(handler.requests[0]?.messages).at(-1)).toMatch(
    /^user: A note of the host\.\n\nExplain \$&\n<mode_notice>Plan mode/,
  )
  expect(messages.at(-2)?.metadata?.typedText).toBe('/ask $&')

  // Unlike a failing hook, a failing command rejects the call itself. The message is stored all
  // the same and stays the last one, without an answer.
  await expect(session.continue('/break it')).rejects.toThrow('Broken')
  expect(outline(session.getMessages()).at(-1)).toBe('user: /break it')
})
