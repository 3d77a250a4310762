/*
 * Runs whole agents against a scripted model and checks what the model was sent, what the
 * conversation became and how the run ended. A test gives one list of pieces for each answer, and
 * the model keeps the requests it receives. Hooks, plugins, pending messages and limits come in
 * through the configuration. Because the runtime, its loop and the tools work together here, a
 * change in the order of their steps shows up in these expectations.
 */
import { agentMessagesToMessages, type AgentMessage, type AgentTool } from '@loomdesk/engine-shared'
import { expect, test, vi } from 'vitest'
import { callTool, ScriptedModel, type ScriptedAnswer } from '../../../../test/support/scriptedModel.ts'
import { AgentRuntime } from './agentRuntime.ts'
import type { AgentRuntimeConfig, PrepareTurn } from './types.ts'

const question: AgentMessage = { id: 'q', role: 'user', content: [{ type: 'text', text: 'Where am I?' }], createdAt: 0 }
const look: AgentTool = { name: 'look', description: 'Looks.', inputSchema: {}, execute: async () => 'Trees.' }
/**
 * A call that succeeds ends the run, as `completesRun` says. The input "bad" makes it fail, to
 * show that a failed call does not.
 */
const submit: AgentTool = {
  name: 'submit',
  description: 'Hands the work in.',
  inputSchema: {},
  lifecycle: { completesRun: true },
  execute: async (input) => (input === 'bad' ? Promise.reject(new Error('Refused')) : `Submitted ${String(input)}.`),
}

function createAgent(answers: ScriptedAnswer[], config: Partial<AgentRuntimeConfig> = {}) {
  const model = new ScriptedModel(...answers)
  // The configuration comes last, so a test can replace the tools or the first messages.
  const agent = new AgentRuntime({ model, tools: [look, submit], initialMessages: [question], ...config })
  return { agent, model }
}

function textsOf(messages: readonly AgentMessage[] = []): string[] {
  // Only the first part of a message is shown. An answer that starts with a tool call therefore
  // reads "assistant: tool-call", whatever follows it.
  return messages.map(({ role, content: [part] }) => {
    return `${role}: ${part?.type === 'text' ? part.text : part?.type === 'tool-result' ? String(part.output) : part?.type}`
  })
}

test('the model reads what its tool found, with its own signed reasoning before the call', async () => {
  // Five pieces of reasoning become three blocks. The signature in an empty piece belongs to the
  // text before it, and "Far." starts a new block because the one before is already signed. The
  // line break between reasoning and call leaves no text part behind. The arguments arrive in two
  // halves that are JSON only when joined.
  const { agent, model } = createAgent([
    [
      { type: 'reasoning-delta', text: '', metadata: { details: 'hidden' } },
      { type: 'reasoning-delta', text: 'I should ' },
      { type: 'reasoning-delta', text: 'look.' },
      { type: 'reasoning-delta', text: '', metadata: { thoughtSignature: 'sig-1' } },
      { type: 'reasoning-delta', text: 'Far.', metadata: { thoughtSignature: 'sig-2' } },
      '\n',
      { type: 'tool-call-delta', toolCallId: 'c1', toolName: 'look', inputText: '{"far":' },
      { type: 'tool-call-delta', toolCallId: 'c1', inputText: 'true}', metadata: { thoughtSignature: 'sig-3' } },
      { type: 'usage', usage: { inputTokens: 10, outputTokens: 5 } },
    ],
    ['In a forest.', { type: 'usage', usage: { inputTokens: 20, outputTokens: 5, totalCost: 0.5 } }],
  ])
  const result = await agent.run()

  expect(result).toMatchObject({ status: 'completed', iterations: 2, outputText: 'In a forest.' })
  // Usage adds up over both requests: 10 + 20 and 5 + 5. The cost comes from the second alone, as
  // the first reported none.
  expect(result.usage).toEqual({ inputTokens: 30, outputTokens: 10, totalCost: 0.5 })
  expect(agentMessagesToMessages(model.requests[1]?.messages ?? []).slice(1)).toEqual([
    {
      role: 'assistant',
      content: [
        { type: 'thinking', thinking: '', details: 'hidden' },
        { type: 'thinking', thinking: 'I should look.', signature: 'sig-1' },
        { type: 'thinking', thinking: 'Far.', signature: 'sig-2' },
        { type: 'tool_use', id: 'c1', name: 'look', input: { far: true }, signature: 'sig-3' },
      ],
    },
    { role: 'user', content: [{ type: 'tool_result', tool_use_id: 'c1', name: 'look', content: 'Trees.' }] },
  ])
})

test('a message typed while a tool runs is in the next request once, behind the tool result', async () => {
  // The run asks three times. After the tool call it gets the question, which is trimmed. After
  // "Yes." it gets blanks, which count as nothing, and its last try before it completes gets
  // undefined.
  const pending = ['  Is it cold?  ', '  ', undefined]
  const { agent, model } = createAgent([[callTool('look')], ['Yes.']], {
    consumePendingUserMessage: async () => pending.shift(),
  })
  await agent.run()
  // The first two messages, the question and the tool call, are skipped. The user's words must
  // stand behind the result, since a call has to be followed by its result.
  expect(textsOf(model.requests[1]?.messages).slice(2)).toEqual(['tool: Trees.', 'user: Is it cold?'])
  expect(model.requests).toHaveLength(2)
})

test('only a user can say something in between', async () => {
  const { agent } = createAgent([['In a forest.']], {
    // The loop throws on this role, but `run` does not reject: the error ends up in the result.
    consumePendingUserMessage: async () => ({ ...question, role: 'assistant' }),
  })
  const { status, error } = await agent.run()
  expect([status, error?.message]).toEqual(['failed', 'Pending input must be a user message'])
})

test('at its limit, a run does the last tool calls and leaves waiting messages to the next one', async () => {
  // With one iteration allowed, no request is left to carry a message after the tool call. The
  // loop must not even ask for it, or the message would be taken and go unanswered.
  const consumePendingUserMessage = vi.fn<() => Promise<string>>(async () => 'Hello?')
  const { agent } = createAgent([[callTool('look')]], { maxIterations: 1, consumePendingUserMessage })
  const { status, messages } = await agent.run()
  expect(status).toBe('max_iterations')
  expect(textsOf(messages).at(-1)).toBe('tool: Trees.')
  expect(consumePendingUserMessage).not.toHaveBeenCalled()
})

test('a failed answer keeps its text without half a signature, and the run says why it failed', async () => {
  // The stream fails before this thought is complete. Its text is kept but its metadata is
  // dropped, and so is the tool call, which has no result.
  const halfThought = { type: 'reasoning-delta', text: 'Hm', metadata: { details: 'half' } } as const
  const failure = { type: 'finish', reason: 'error', error: 'Overloaded' } as const
  const { agent } = createAgent([[halfThought, 'I am ', callTool('look'), failure]])
  const result = await agent.run()
  expect(result).toMatchObject({ status: 'failed', error: { message: 'Overloaded' }, outputText: 'I am ' })
  expect(result.messages[1]?.content).toEqual([
    { type: 'reasoning', text: 'Hm' },
    { type: 'text', text: 'I am ' },
  ])
  // The same error object, not a copy.
  expect(agent.snapshot().lastError).toBe(result.error)
})

// Each row sends 3,000,000 characters in one piece, once as text, once as argument text and once
// as arguments that are already parsed, because these arrive by different ways.
test.each<[string, ScriptedAnswer[number]]>([
  ['text', 'x'.repeat(3_000_000)],
  ['arguments', callTool('look', { far: 'x'.repeat(3_000_000) })],
  ['parsed arguments', { ...callTool('look'), inputText: undefined, input: { far: 'x'.repeat(3_000_000) } }],
])('%s without an end reach neither people nor the conversation', async (_, piece) => {
  const { agent } = createAgent([['I look.', piece]])
  const seen = vi.fn<(text: string) => void>()
  agent.subscribe((event) => event.type === 'assistant-text-delta' && seen(event.text))
  const { status, messages } = await agent.run()
  expect(status).toBe('failed')
  expect(messages[1]?.content).toEqual([{ type: 'text', text: 'I look.' }])
  // The loop adds a piece to the answer before it emits the event, so a piece that is refused
  // there never reaches a subscriber.
  expect(seen.mock.calls).toEqual([['I look.']])
})

test('an answer that was cut at its output limit is marked and finished, unless there is no end to it', async () => {
  const limit = { type: 'finish', reason: 'max-tokens' } as const
  const { agent, model } = createAgent([['I am ', limit], ['in a forest.']])
  const { outputText, messages } = await agent.run()
  // The loop keeps the cut text and puts the next answer behind it. The result therefore holds
  // both halves, though the conversation has them as two messages.
  expect(outputText).toBe('I am in a forest.')
  expect(messages[1]).toMatchObject({ metadata: { cutOff: true } })
  expect(textsOf(model.requests[1]?.messages).at(-1)).toContain('Go on exactly where it ended')

  const endless = createAgent(Array.from({ length: 9 }, () => ['Trees. ', limit]))
  // Three continuations in a row are allowed. The fourth cut answer is one too many, so the run
  // completes after 4 of the 9 scripted answers.
  await expect(endless.agent.run()).resolves.toMatchObject({ status: 'completed', iterations: 4 })
  // An answer of reasoning alone has no text to go on from, so it is not continued although it was
  // cut.
  const thoughtful = createAgent([[{ type: 'reasoning-delta', text: 'Hm' }, limit]])
  await expect(thoughtful.agent.run()).resolves.toMatchObject({ status: 'completed', iterations: 1 })
})

test('a completing tool ends the run after the other calls, unless it fails', async () => {
  // The refused call lets the run go on to a second answer. There the three calls are all carried
  // out, and the first completing one gives the output, "Submitted a.".
  const { agent, model } = createAgent([
    [callTool('submit', 'bad', '1')],
    [callTool('look', {}, '2'), callTool('submit', 'a', '3'), callTool('submit', 'b', '4')],
  ])
  expect(await agent.run()).toMatchObject({ status: 'completed', outputText: 'Submitted a.', iterations: 2 })
  expect(textsOf(agent.snapshot().messages).slice(-3)).toEqual([
    'tool: Trees.',
    'tool: Submitted a.',
    'tool: Submitted b.',
  ])
  expect(model.requests).toHaveLength(2)
})

test('an agent that forgets its completing tool is reminded, though not for ever', async () => {
  const completionPolicy = { requireCompletionTool: true }
  const forgetful = createAgent([['Done.'], [callTool('submit')]], { completionPolicy })
  expect(await forgetful.agent.run()).toMatchObject({ status: 'completed', iterations: 2 })
  const reminder = forgetful.model.requests[1]?.messages.at(-1)
  expect(reminder).toMatchObject({ role: 'user', metadata: { internal: true } })
  expect(textsOf(reminder && [reminder])[0]).toContain('one of these terminal completion tools: submit. Continue')

  const deaf = createAgent(
    Array.from({ length: 99 }, () => ['Done.']),
    { completionPolicy },
  )
  // Five reminders follow the first five answers. The sixth answer without the tool makes the run
  // fail, so it ends at iteration 6.
  expect(await deaf.agent.run()).toMatchObject({ status: 'failed', iterations: 6 })

  // No tool here can complete a run, so there is nothing to remind of and the policy has no
  // effect.
  const free = createAgent([['Done.']], { completionPolicy, tools: [look] })
  expect(await free.agent.run()).toMatchObject({ status: 'completed', iterations: 1 })
})

test('the preparation of a turn can replace the conversation, and is forced when that is too long', async () => {
  const summary: AgentMessage = { ...question, id: 's', content: [{ type: 'text', text: 'Lost.' }] }
  const notices: string[] = []
  // Called once for each request. It is forced only after the model has refused the conversation
  // as too long.
  const prepareTurn: PrepareTurn = async ({ forceCompaction, emitStatusNotice }) => {
    emitStatusNotice('compacting')
    return forceCompaction ? { messages: [summary] } : { systemPrompt: '' }
  }
  const tooLong = { type: 'finish', reason: 'error', error: 'prompt is too long: 210000 tokens' } as const
  const { agent, model } = createAgent([[tooLong], ['Here.']], { systemPrompt: 'Be brief.', prepareTurn })
  agent.subscribe((event) => {
    if (event.type !== 'status-notice') return
    notices.push(event.message)
    // A subscriber that throws on a notice must not end the run.
    throw new Error('Nobody minds')
  })

  // The refused request and its repetition belong to one iteration, so two requests count as 1.
  expect(await agent.run()).toMatchObject({ status: 'completed', iterations: 1 })
  expect(model.requests.map(({ systemPrompt, messages }) => [systemPrompt, textsOf(messages)])).toEqual([
    ['', ['user: Where am I?']],
    ['Be brief.', ['user: Lost.']],
  ])
  // Unlike the changes of a hook, the replaced messages become the conversation itself.
  expect(textsOf(agent.snapshot().messages)).toEqual(['user: Lost.', 'assistant: Here.'])
  expect(notices).toEqual(['compacting', 'compacting'])
})

test('hooks shape one request without touching the conversation, and can end the run before it', async () => {
  const { agent, model } = createAgent([[callTool('look')]], {
    modelOptions: { temperature: 0, maxTokensPerTurn: 100 },
    hooks: {
      // The second iteration has begun when the hook stops it, so the run counts 2 iterations but
      // has sent one request.
      beforeModel: async ({ snapshot }) =>
        snapshot.iteration === 2 ? { stop: true } : { messages: [], options: { temperature: 1 } },
    },
  })
  expect(await agent.run()).toMatchObject({ status: 'completed', iterations: 2 })
  // The hook's temperature of 1 wins over the configured 0, while the limit of 100 stays and is
  // sent as `maxTokens`.
  expect(model.requests).toMatchObject([{ messages: [], options: { temperature: 1, maxTokens: 100 } }])
  expect(textsOf(agent.snapshot().messages)[0]).toBe('user: Where am I?')
})

test('tools come and go between the requests of a run', async () => {
  const { agent, model } = createAgent([[callTool('look')], ['Fine.']], {
    tools: [look, submit],
    plugins: [{ setup: async () => ({ tools: [{ ...look, name: 'sing' }] }) }],
  })
  // The tools change while the first call is running. The loop reads the list anew for each
  // request, so the second request shows the change.
  agent.subscribe((event) => {
    if (event.type !== 'tool-started') return
    agent.addTools([
      { ...look, description: 'Another.' },
      { ...look, name: 'dance' },
    ])
    // Only names that were really removed come back: "fly" is unknown, and the second "submit" is
    // already gone.
    expect(agent.removeTools(['submit', 'fly', 'submit'])).toEqual(['submit'])
  })
  await agent.run()
  expect(model.requests.map(({ tools }) => tools.map(({ name }) => name))).toEqual([
    ['look', 'submit', 'sing'],
    ['look', 'sing', 'dance'],
  ])
  // A tool whose name is taken does not replace the one that has it.
  expect(model.requests[1]?.tools[0]?.description).toBe('Looks.')
})

test('reasoning that was switched off but came all the same is reported', async () => {
  const capture = vi.fn<(event: { event: string }) => void>()
  const telemetry = { capture, setDistinctId: () => {}, updateCommonProperties: () => {} }
  const answer: ScriptedAnswer = ['Here.', { type: 'usage', usage: { reasoningTokenCount: 7 } }]
  await createAgent([answer], { modelOptions: { thinking: false }, telemetry }).agent.run()
  // The same answer without `thinking: false` is no surprise. Both runs share one `capture`, so
  // the single report expected below also proves that this one stayed silent.
  await createAgent([answer], { telemetry }).agent.run()
  const reports = capture.mock.calls.filter(([{ event }]) => event === 'agent.unexpected_reasoning_tokens')
  expect(reports).toMatchObject([[{ properties: { reasoningTokenCount: 7, requestedThinking: false } }]])
})

test('log and telemetry tell what happened, and nothing of what was said', async () => {
  const lines: unknown[][] = []
  // Logger and telemetry write into one list, so a single search covers both.
  const write = (...line: unknown[]) => void lines.push(line)
  const { agent } = createAgent([[callTool('look', 'password')], ['In a forest.']], {
    sessionId: 's1',
    logger: { debug: write, log: write },
    telemetry: { capture: write, setDistinctId: write, updateCommonProperties: write },
  })
  const { runId } = await agent.run()
  expect(lines).toContainEqual(['Agent run started', expect.objectContaining({ runId, severity: 'info' })])
  expect(lines).toContainEqual([
    expect.objectContaining({ event: 'agent.tool-finished', correlation: { sessionId: 's1', runId } }),
  ])
  // These words stand for the tool's input, its output, the answer and the question.
  expect(JSON.stringify(lines)).not.toMatch(/password|Trees|forest|Where am I/)
})
