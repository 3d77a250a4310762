/*
 * Runs agents against a scripted model and disturbs them with throwing listeners and hooks, stops,
 * tools and hooks that never end, and a restored conversation. The tests share one question, two
 * tools and a default script in which the model calls both tools and then answers. What they look
 * for is how the run ended, whether the conversation can still be sent to a model, and in several
 * cases whether the same agent can run again.
 */
import type { AgentMessage, AgentTool } from '@loomdesk/engine-shared'
import { afterEach, expect, test, vi } from 'vitest'
import { callTool, ScriptedModel } from '../../../../test/support/scriptedModel.ts'
import { AgentRuntime } from './agentRuntime.ts'
import type { AgentRuntimeConfig, AgentRuntimeEvent, AgentRuntimeHooks } from './types.ts'

/**
 * Stands for work that hangs. It never settles, so whatever awaits it gets on only if something
 * else ends the wait.
 */
const never = new Promise<never>(() => {})

// Runs after a failed test too, so faked timers don't leak into the tests that follow.
afterEach(() => {
  vi.useRealTimers()
})

const look: AgentTool = {
  name: 'look',
  description: 'Looks around.',
  inputSchema: { type: 'object' },
  execute: async () => 'Trees.',
}
const listen: AgentTool = { ...look, name: 'listen', execute: async () => 'Birds.' }
const question: AgentMessage = { id: 'q', role: 'user', content: [{ type: 'text', text: 'Where am I?' }], createdAt: 0 }

/** An agent that looks, listens and then answers. */
function createAgent(config: Partial<AgentRuntimeConfig> = {}): AgentRuntime {
  // An undisturbed run uses two answers: the one with the calls and the one that follows their
  // results. The third is there for a second run.
  const model = new ScriptedModel(
    ['I will ', 'look.', callTool('look'), callTool('listen')],
    ['In a ', 'forest.'],
    ['Still there.'],
  )
  return new AgentRuntime({ model, tools: [look, listen], initialMessages: [question], ...config })
}

/** Whether model APIs take the conversation: no empty message, and each call's result right behind the calls. */
function isValid(messages: readonly AgentMessage[]): boolean {
  let openCalls: string[] = []
  // The question added at the end answers no call, so a conversation that stops with a call still
  // open fails here. After an answer that calls look and listen, openCalls is call_look,
  // call_listen, and the next two messages must start with those results in that order. Any other
  // message needs the list to be empty, where shift gives undefined.
  return [...messages, question].every(({ role, content: [first, ...others] }) => {
    const answeredCall = first?.type === 'tool-result' ? first.toolCallId : undefined
    if (!first || answeredCall !== openCalls.shift()) return false
    if (role === 'assistant') {
      openCalls = [first, ...others].flatMap((part) => (part.type === 'tool-call' ? part.toolCallId : []))
    }
    return true
  })
}

type Disturb = (agent: AgentRuntime) => Promise<unknown> | undefined
const fail: Disturb = () => {
  throw new Error('Boom')
}
const stop: Disturb = (agent) => {
  agent.abort('Enough')
  return undefined
}

test.each<[string, 'failed' | 'aborted', 'listener' | 'hook', Disturb]>([
  ['a listener that throws', 'failed', 'listener', fail],
  ['a hook that throws', 'failed', 'hook', fail],
  ['a stop', 'aborted', 'listener', stop],
  ['a stop while a hook works', 'aborted', 'hook', stop],
])('%s ends the run at any event, and the next one works', async (_, status, place, disturb) => {
  // Collects the cases that went wrong, so that one failure names each event and mode concerned
  // instead of ending the loop at the first.
  const broken: string[] = []
  for (const toolExecution of ['sequential', 'parallel'] as const) {
    const undisturbed: AgentRuntimeEvent[] = []
    const agent = createAgent({ toolExecution })
    agent.subscribe((event) => undisturbed.push(event))
    // This run goes through undisturbed to learn which events there are. The loop below then makes
    // a fresh agent for each of them and disturbs it at that one.
    await agent.run()

    for (const [index, { type }] of undisturbed.entries()) {
      let eventCount = 0
      // The count is not reset between the two runs of an agent, so the disturbance strikes once
      // and the second run is left alone. Since the function is async, a throw becomes a rejected
      // promise here, while the listener below throws directly.
      const onEvent = async () => (eventCount++ === index ? disturb(disturbed) : undefined)
      const disturbed: AgentRuntime = createAgent({ toolExecution, hooks: place === 'hook' ? { onEvent } : {} })
      if (place === 'listener') disturbed.subscribe(() => void (eventCount++ === index && disturb(disturbed)))
      // Holds the calls that were reported as started but not yet as finished. It has to be empty
      // in the end, also when the disturbance came between the two events.
      const callsAtWork = new Set<string>()
      disturbed.subscribe((event) => {
        if (event.type === 'tool-started') callsAtWork.add(event.toolCall.toolCallId)
        if (event.type === 'tool-finished') callsAtWork.delete(event.toolCall.toolCallId)
      })

      const result = await disturbed.run()
      const next = await disturbed.run()
      // At run-finished the outcome is already settled, so a disturbance there must leave the run
      // completed.
      const hasEnded = result.status === (type === 'run-finished' ? 'completed' : status) && isValid(result.messages)
      const goesOn = next.status === 'completed' && isValid(next.messages)
      if (!hasEnded || !goesOn || callsAtWork.size > 0) broken.push(`${type}, event ${index}, ${toolExecution}`)
    }
  }
  expect(broken).toEqual([])
})

test.each<[keyof AgentRuntimeHooks, 'failed' | 'completed']>([
  ['beforeRun', 'failed'],
  ['beforeModel', 'failed'],
  ['afterModel', 'failed'],
  ['beforeTool', 'failed'],
  ['afterTool', 'failed'],
  ['afterRun', 'completed'],
])('a %s hook that throws leaves a run that has %s', async (kind, status) => {
  const result = await createAgent({ hooks: { [kind]: fail } }).run()
  expect(result.status).toBe(status)
  // An afterRun hook comes too late to change the outcome, so its error does not show up in the
  // result.
  expect(result.error?.message).toBe(status === 'failed' ? 'Boom' : undefined)
  expect(isValid(result.messages)).toBe(true)
})

test('a stop in mid-answer keeps the text so far and no half tool call', async () => {
  const model = new ScriptedModel(['I will ', 'look', callTool('look'), never], ['Fine.'])
  const agent = createAgent({ model })
  agent.subscribe((event) => {
    // The stop is put off to a later turn of the event loop, which gives the model time to hand
    // over the tool call first. After that the answer hangs, so only the stop can end it.
    if (event.type === 'assistant-text-delta' && event.text === 'look') setImmediate(() => agent.abort('Enough'))
  })

  const { status, error, outputText, messages } = await agent.run()
  expect({ status, error: error?.message, outputText }).toEqual({
    status: 'aborted',
    error: 'Enough',
    outputText: 'I will look',
  })
  // Both pieces of text are joined in one part. The call is left out because it will never have a
  // result.
  expect(messages.slice(1)).toMatchObject([
    { role: 'assistant', content: [{ type: 'text', text: 'I will look' }], metadata: { interrupted: true } },
  ])
  expect(agent.snapshot().status).toBe('aborted')

  agent.restore([...messages, question])
  expect(await agent.run()).toMatchObject({ status: 'completed', outputText: 'Fine.' })
  // The second request shows that the interrupted answer is sent back to the model between the two
  // questions.
  expect(model.requests[1]?.messages.map(({ role }) => role)).toEqual(['user', 'assistant', 'user'])
})

test('a stop does not wait for a tool that ignores it, and keeps what other tools have found', async () => {
  let signal: AbortSignal | undefined
  const deafTool: AgentTool = {
    ...look,
    // Keeps the signal, to check later that the tool was told of the stop even though it takes no
    // notice.
    execute: (_, context) => {
      signal = context.signal
      return never
    },
  }
  const agent = createAgent({ tools: [deafTool, listen], toolExecution: 'parallel' })
  agent.subscribe((event) => {
    if (event.type === 'tool-finished' && event.toolCall.toolName === 'listen') agent.abort()
  })
  const { status, error, messages } = await agent.run()
  expect([status, error?.message, signal?.aborted]).toEqual(['aborted', 'Run aborted', true])
  // Results stand in the order of the calls, not in the order they came in: look is first although
  // listen was the one that finished.
  expect(messages.slice(2).flatMap(({ content }) => content)).toMatchObject([
    { toolCallId: 'call_look', isError: true, output: expect.stringContaining('was stopped before it finished') },
    { toolCallId: 'call_listen', output: 'Birds.' },
  ])
})

test('approvals are asked one after the other, and one that comes after a stop starts nothing', async () => {
  const execute = vi.fn<AgentTool['execute']>(async () => 'Trees.')
  const answers: ((decision: { approved: boolean }) => void)[] = []
  const agent = createAgent({
    tools: [
      { ...look, execute },
      { ...listen, execute },
    ],
    toolExecution: 'parallel',
    toolPolicies: { '*': { autoApprove: false } },
    // Each request leaves its resolve function in answers, so the test decides when an approval is
    // given, and the length tells how many have been asked for.
    requestToolApproval: () => new Promise((resolve) => answers.push(resolve)),
  })
  const run = agent.run()
  await expect.poll(() => answers).toHaveLength(1)
  answers[0]?.({ approved: true })
  await expect.poll(() => answers).toHaveLength(2)
  agent.abort()
  const { status, messages } = await run
  answers[1]?.({ approved: true })
  // Lets the work that hangs on the late approval run first. Without this turn the check below
  // could pass before a tool had the chance to start.
  await new Promise(setImmediate)

  expect(status).toBe('aborted')
  // Not even look has run, though it was approved before the stop: the approval for listen was
  // still open.
  expect(execute).not.toHaveBeenCalled()
  expect(isValid(messages)).toBe(true)
})

test('hooks that never end hold up a stop for a second at most', async () => {
  vi.useFakeTimers()
  const agent = createAgent({ hooks: { onEvent: () => never, afterRun: () => never } })
  const run = agent.run()
  // Finds the run because run sets it as the active one before its first await.
  agent.abort()
  // Both hooks hang, so the second is a limit for the whole stop and not for each hook in turn.
  // The 10 ms are a margin.
  await vi.advanceTimersByTimeAsync(1_010)
  expect((await run).status).toBe('aborted')
})

test('a message that was taken from the queue is not lost by a stop', async () => {
  const agent = createAgent({
    // The stop comes while the message is being fetched, and the text is handed over a turn later,
    // when the run is already aborted.
    consumePendingUserMessage: async () => {
      agent.abort()
      await new Promise(setImmediate)
      return 'Is it cold?'
    },
  })
  const { status, messages } = await agent.run()
  expect(status).toBe('aborted')
  expect(messages.at(-1)).toMatchObject({ role: 'user', content: [{ text: 'Is it cold?' }] })
})

test('restoring another conversation ends the run, which then touches nothing of it', async () => {
  const agent = createAgent({ model: new ScriptedModel(['I ', never], ['Hello.']) })
  agent.subscribe((event) => {
    if (event.type === 'assistant-text-delta' && event.text === 'I ') agent.restore([{ ...question, id: 'other' }])
  })
  expect(await agent.run()).toMatchObject({ status: 'aborted', error: { message: 'Agent state restored' } })
  // The old run holds on to the state it began with, so its end as aborted does not show in the
  // new one, which stays idle.
  expect(agent.snapshot()).toMatchObject({
    status: 'idle',
    runId: undefined,
    iteration: 0,
    messages: [{ id: 'other' }],
  })
  expect(await agent.run()).toMatchObject({ status: 'completed', outputText: 'Hello.' })
})
