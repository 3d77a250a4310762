/*
 * Checks what becomes of the tool calls in a model's answer: whether they are refused, approved,
 * changed, repeated, timed out or run side by side. The model is scripted, so the calls are fixed
 * in advance. Most tests go through `call`, which runs a fresh AgentRuntime and picks the tool
 * results out of its conversation, then compare these with what the mocked `execute` and approval
 * callbacks received. Tests that need the agent itself, for its events, its requests or tools
 * added midway, build it directly. The clock is the one global thing a test replaces, and it is
 * put back after each test.
 */
import type { AgentTool, RequestToolApproval, ToolDeclaration, ToolResultPart } from '@loomdesk/engine-shared'
import { afterEach, expect, test, vi } from 'vitest'
import { z } from 'zod'
import { callTool, ScriptedModel, type ScriptedAnswer } from '../../../../test/support/scriptedModel.ts'
import { AgentRuntime } from './agentRuntime.ts'
import type { AgentRuntimeConfig } from './types.ts'

afterEach(() => {
  // Restored here and not in the test that fakes the clock, so that a failed assertion there
  // cannot leave later tests, such as the one that waits for `setImmediate`, on a clock that
  // stands still.
  vi.useRealTimers()
})

/**
 * Leaves out `schema` and `declaration`: input goes unchecked, a failure is not retried and calls
 * run one at a time. Tests that need otherwise spread the tool and add the field.
 */
function createTestTool(name: string, execute: AgentTool['execute'] = async () => 'Done.'): AgentTool {
  return { name, description: '', inputSchema: { type: 'object' }, execute }
}

/** Lets an agent make calls and answers their results. */
async function call(answer: ScriptedAnswer, config: Partial<AgentRuntimeConfig>): Promise<ToolResultPart[]> {
  // The second answer, 'Fine.', is what the model says once it has read the tool results. It holds
  // no call, so the run ends there.
  const { messages } = await new AgentRuntime({ model: new ScriptedModel(answer, ['Fine.']), ...config }).run()
  return messages.flatMap(({ content }) => content.filter((part) => part.type === 'tool-result'))
}

/**
 * Both fields defeat plain JSON.stringify: it throws on a bigint and on a cycle. The result has to
 * come back as the text '2' and the mark '[Circular]', or the next request could not be written.
 */
const cyclic: Record<string, unknown> = { size: 2n }
cyclic.self = cyclic

// Text is passed on as it is, while other values take a round trip through JSON, which is how
// undefined becomes null. A rejected promise does not fail the run; its message becomes the
// output, with `isError` set.
test.each<[string, AgentTool['execute'], Partial<ToolResultPart>]>([
  ['text', async () => 'Trees.', { output: 'Trees.' }],
  ['nothing', async () => undefined, { output: null }],
  ['what JSON cannot hold', async () => cyclic, { output: { size: '2', self: '[Circular]' } }],
  ['an error', async () => Promise.reject(new Error('No light')), { output: 'No light', isError: true }],
])('the model reads %s that a tool gives back', async (_, execute, result) => {
  expect(await call([callTool('look')], { tools: [createTestTool('look', execute)] })).toMatchObject([result])
})

// Names come sorted, so Bash stands before read_file although it was registered after it. At most
// 20 are listed: of 23 tools, 23 - 20 = 3 are only counted.
test.each([
  [[], 'Unknown tool: fly. No tools are available in this run; answer directly instead of calling tools.'],
  [
    ['read_file', 'Bash'],
    'Unknown tool: fly. Available tools: Bash, read_file. Do not call "fly" again; pick one of the available tools or answer without tools.',
  ],
  [Array.from({ length: 23 }, (_, index) => `t${index}`), expect.stringContaining(' and 3 more. Do not call')],
])('a call of a tool that does not exist among %j says what to do instead', async (names, output) => {
  const tools = names.map((name) => createTestTool(name))
  expect(await call([callTool('fly')], { tools })).toMatchObject([{ output, isError: true }])
})

test('a call of a tool that the call before it has loaded is told to try again', async () => {
  // `agent` is declared two lines further down. That works because this body first runs inside
  // `agent.run()`, when the constant has its value.
  const load = createTestTool('load', async () => agent.addTools([createTestTool('fly')]))
  // Both calls are prepared before either runs, so 'fly' is still unknown at that point. Its
  // refusal is a getter, read only when its turn comes; by then 'load' has finished, and the text
  // changes from unknown to loaded.
  const model = new ScriptedModel([callTool('load', {}, 'a'), callTool('fly', {}, 'b')], ['Fine.'])
  const agent: AgentRuntime = new AgentRuntime({ model, tools: [load] })
  const { messages } = await agent.run()
  expect(messages.flatMap(({ content }) => content)).toContainEqual(
    expect.objectContaining({ toolCallId: 'b', output: 'Tool "fly" is loaded now. Call it.' }),
  )
})

test.each<[string, AgentRuntimeConfig['requestToolApproval'], unknown]>([
  ['nobody to ask', undefined, 'Tool "constructor" requires approval but no approval callback is configured'],
  ['a refusal', async () => ({ approved: false, reason: 'Not now.' }), 'Not now.'],
  ['a refusal without a reason', async () => ({ approved: false }), 'Tool "constructor" was not approved.'],
  [
    'an approval that fails',
    async () => Promise.reject(new Error('No window')),
    'Tool "constructor" approval request failed: No window',
  ],
])('with %s, a tool that needs approval is not run', async (_, requestToolApproval, output) => {
  const execute = vi.fn<AgentTool['execute']>()
  // The name is chosen because every plain object inherits a `constructor`. A bare lookup in
  // `toolPolicies` would find that function instead of the '*' policy, and the tool would run
  // without approval.
  const tools = [createTestTool('constructor', execute)]
  const toolPolicies = { '*': { autoApprove: false } }
  const results = await call([callTool('constructor')], { tools, toolPolicies, requestToolApproval })
  expect(results).toMatchObject([{ output, isError: true }])
  expect(execute).not.toHaveBeenCalled()
})

test('nobody is asked about a call that can only fail', async () => {
  const requestToolApproval = vi.fn<RequestToolApproval>(async () => ({ approved: true }))
  const execute = vi.fn<AgentTool['execute']>(async () => 'Done.')
  const schema = z.object({ path: z.string(), line: z.number().optional() })
  // The number fails the schema, so it is refused before anyone is asked. The null is dropped
  // first, which leaves the optional `line` absent and the input valid. An empty string is still a
  // string. Hence three results but two requests for approval.
  const results = await call(
    [{ path: 1 }, { path: 'a', line: null }, { path: '' }].map((input, index) => callTool('look', input, `${index}`)),
    {
      tools: [{ ...createTestTool('look', execute), schema }],
      toolPolicies: { look: { autoApprove: false } },
      requestToolApproval,
    },
  )
  expect(results).toMatchObject([
    { output: expect.stringMatching(/Invalid tool input:[^]*expected string[^]*path/), isError: true },
    { output: 'Done.' },
    { output: 'Done.' },
  ])
  expect(requestToolApproval).toHaveBeenCalledTimes(2)
})

test('a tool learns that its call was approved, and what the session says of itself', async () => {
  const execute = vi.fn<AgentTool['execute']>()
  const requestToolApproval = vi.fn<RequestToolApproval>(async () => ({ approved: true }))
  // The policy for 'look' replaces the one for '*' and is not merged with it; otherwise the tool
  // would be switched off here. The spaces around the session id are there to be trimmed.
  await call([callTool('look', { far: true })], {
    sessionId: ' s1 ',
    agentId: 'a1',
    tools: [createTestTool('look', execute)],
    toolPolicies: { '*': { enabled: false }, look: { autoApprove: false } },
    toolContextMetadata: { mode: 'plan' },
    requestToolApproval,
  })
  const identity = { sessionId: 's1', agentId: 'a1', iteration: 1, toolCallId: 'call_look' }
  expect(requestToolApproval).toHaveBeenCalledWith(
    expect.objectContaining({ ...identity, toolName: 'look', input: { far: true }, policy: { autoApprove: false } }),
  )
  expect(execute).toHaveBeenCalledWith(
    { far: true },
    expect.objectContaining({ ...identity, approvalGranted: true, metadata: { mode: 'plan' } }),
  )
})

test('a list that a model wrote as text is one for whoever approves the call, and for the tool', async () => {
  const execute = vi.fn<AgentTool['execute']>()
  const requestToolApproval = vi.fn<RequestToolApproval>(async () => ({ approved: true }))
  const inputSchema = { type: 'object', properties: { commands: { type: 'array', items: { type: 'string' } } } }
  // The schema declares `commands` as an array, so the text '["ls"]' is parsed into one before the
  // approval request is built. Parsing it later would let a person approve something other than
  // what runs.
  await call([callTool('run', { commands: '["ls"]' })], {
    tools: [{ ...createTestTool('run', execute), inputSchema }],
    toolPolicies: { run: { autoApprove: false } },
    requestToolApproval,
  })
  const input = { commands: ['ls'] }
  expect(requestToolApproval).toHaveBeenCalledWith(expect.objectContaining({ input }))
  expect(execute).toHaveBeenCalledWith(input, expect.anything())
})

test('a tool learns for which paths its call was approved', async () => {
  const execute = vi.fn<AgentTool['execute']>()
  await call([callTool('look')], {
    tools: [createTestTool('look', execute)],
    toolPolicies: { look: { autoApprove: false } },
    // The paths take the place of the plain `true` that an approval without paths gives the tool
    // as `approvalGranted`.
    requestToolApproval: async () => ({ approved: true, approvedPaths: ['/a'] }),
  })
  expect(execute).toHaveBeenCalledWith(expect.anything(), expect.objectContaining({ approvalGranted: ['/a'] }))
})

test('whoever approves a call hears which others of the answer will be asked about', async () => {
  const requestToolApproval = vi.fn<RequestToolApproval>(async () => ({ approved: true }))
  await call([callTool('look', 1, 'a'), callTool('listen'), callTool('fly'), callTool('look', 2, 'b')], {
    tools: [createTestTool('look'), createTestTool('listen')],
    toolPolicies: { look: { autoApprove: false } },
    requestToolApproval,
  })
  // For the first call, 'listen' drops out because it needs no approval and 'fly' because there is
  // no such tool, which leaves the input 2. Nothing follows the last call, so its list is empty.
  const followers = requestToolApproval.mock.calls.map(([{ following }]) => following?.map(({ input }) => input))
  expect(followers).toEqual([[2], []])
})

test('a tool that is switched off is neither offered nor run', async () => {
  const execute = vi.fn<AgentTool['execute']>()
  const model = new ScriptedModel([callTool('look')], ['Fine.'])
  const tools = [createTestTool('look', execute), createTestTool('listen')]
  // The scripted model calls 'look' although it was not offered. Filtering the offered tools is
  // therefore not enough; preparing the call has to refuse it as well.
  await new AgentRuntime({ model, tools, toolPolicies: { look: { enabled: false } } }).run()
  expect(model.requests[0]?.tools.map(({ name }) => name)).toEqual(['listen'])
  expect(execute).not.toHaveBeenCalled()
})

test('a hook can change, question or cancel a call, and nothing runs that was not approved as it is', async () => {
  const execute = vi.fn<AgentTool['execute']>()
  const requestToolApproval = vi.fn<RequestToolApproval>(async ({ input }) => ({ approved: input !== 'bad' }))
  const results = await call(
    ['a', 'b', 'c', 'd', 'e'].map((input) => callTool('look', input, input)),
    {
      tools: [createTestTool('look', execute)],
      requestToolApproval,
      hooks: {
        // No policy is set, so calls are approved by default and only `review` leads to a
        // question. For 'e', null counts as a new input; only undefined means that the hook leaves
        // the input alone.
        beforeTool: async ({ input }) => {
          if (input === 'b') return { review: true }
          if (input === 'c') return { cancel: true, context: 'Too dark.' }
          if (input === 'd') return { overrideInput: 'bad', review: true }
          return input === 'e' ? { overrideInput: null } : undefined
        },
      },
    },
  )
  // 'd' is put to the person as 'bad', the input that would run, and is refused. So 'a' and 'b'
  // run unchanged, 'e' runs with null, and 'c' and 'd' never reach the tool.
  expect(requestToolApproval.mock.calls.map(([{ input }]) => input)).toEqual(['b', 'bad'])
  expect(execute.mock.calls.map(([input]) => input)).toEqual(['a', 'b', null])
  expect(results[2]).toMatchObject({ output: 'Too dark.', isError: true })
})

test('a person is asked once, about what a hook has made of the input, and not about what it cancels', async () => {
  const execute = vi.fn<AgentTool['execute']>()
  const requestToolApproval = vi.fn<RequestToolApproval>(async () => ({ approved: true }))
  await call([callTool('run', 'ls', 'a'), callTool('run', 'rm', 'b')], {
    tools: [createTestTool('run', execute)],
    toolPolicies: { '*': { autoApprove: false } },
    requestToolApproval,
    hooks: {
      beforeTool: async ({ input }) =>
        input === 'rm' ? { cancel: true } : { overrideInput: 'ls -l', review: true, context: 'Long lists only.' },
    },
  })
  // Policy and hook both want a question for 'ls', yet there is a single request. It carries the
  // hook's context as the reason for the review.
  expect(requestToolApproval.mock.calls).toMatchObject([[{ input: 'ls -l', review: 'Long lists only.' }]])
  expect(execute.mock.calls.map(([input]) => input)).toEqual(['ls -l'])
})

test.each<[string, ToolDeclaration | undefined, number]>([
  ['that is repeatable', { owner: 'application', repeatable: true }, 3],
  ['that says nothing of it', { owner: 'application' }, 1],
  ['that says nothing at all', undefined, 1],
  ['of a plugin', { owner: 'plugin:any', repeatable: true }, 1],
])('a failed call of a tool %s is made again as far as it may be', async (_, declaration, count) => {
  const execute = vi.fn<AgentTool['execute']>(async () => Promise.reject(new Error('Busy')))
  // Two retries on top of the first attempt make 3 calls. A plugin's own word that it is
  // repeatable does not count, so there `maxRetries` has no effect.
  const tool = { ...createTestTool('look', execute), declaration, maxRetries: 2 }
  expect(await call([callTool('look')], { tools: [tool] })).toMatchObject([{ output: 'Busy', isError: true }])
  expect(execute).toHaveBeenCalledTimes(count)
})

test('a tool that outlasts its time limit is told to stop, and not run again', async () => {
  vi.useFakeTimers()
  const execute = vi.fn<AgentTool['execute']>(() => new Promise(() => {}))
  const declaration = { owner: 'application', repeatable: true } as const
  const tool = { ...createTestTool('read_files', execute), declaration, timeoutMs: 5_000, maxRetries: 3 }
  const results = call([callTool('read_files')], { tools: [tool] })
  // The run is started above but not awaited yet, since its timer fires only when the clock is
  // moved. The limit of 5,000 ms has 1,000 ms of grace on top, so 6,000 ms is just enough.
  await vi.advanceTimersByTimeAsync(6_000)
  const output = 'Tool "read_files" did not finish within 5 seconds and was stopped.'
  expect(await results).toMatchObject([{ output, isError: true }])
  // One entry shows that there was no retry, although the tool is repeatable and allows three. The
  // entry is true because the timeout aborts the signal that the tool was given.
  expect(execute.mock.calls.map(([, { signal }]) => signal?.aborted)).toEqual([true])
})

test('half a command is never run', async () => {
  const execute = vi.fn<AgentTool['execute']>()
  const tools = [createTestTool('run', execute)]
  // This text breaks off inside a string, so it counts as cut off. The next one is closed but has
  // no value, so it is reported as invalid JSON instead.
  const broken = { ...callTool('run', {}, 'broken'), inputText: '{"command": "rm -r /tmp' }
  const unreadable = { ...callTool('run', {}, 'unreadable'), inputText: '{"command": }' }
  const cutOff = [callTool('run', 'ls', 'whole'), callTool('run', { command: 'rm -r /' }, 'cut')]

  expect(await call([broken, unreadable], { tools })).toMatchObject([
    { isError: true, output: expect.stringContaining('the answer was cut off') },
    { isError: true, output: expect.stringContaining('Tool call run emitted invalid JSON arguments') },
  ])
  // The answer hit its token limit, so its last call is refused even though its input reads as
  // complete. The call before it was finished by then and still runs.
  expect(await call([...cutOff, { type: 'finish', reason: 'max-tokens' }], { tools })).toMatchObject([
    { toolCallId: 'whole' },
    { toolCallId: 'cut', isError: true, output: expect.stringContaining('the answer was cut off') },
  ])
  expect(execute.mock.calls.map(([input]) => input)).toEqual(['ls'])
})

test('a model that calls tools by itself gets the result, under the same rules', async () => {
  const tool = createTestTool('look', async (input) => (input ? { seen: input } : Promise.reject(new Error('Blind'))))
  const agent = new AgentRuntime({ model: new ScriptedModel(), tools: [tool] })
  const events: string[] = []
  agent.subscribe(({ type }) => events.push(type))

  // The caller gets the bare output, and the conversation stays empty. The events are compared
  // before the failing calls below, which would add their own to the list.
  expect(await agent.executeExternalTool('look', 'trees')).toEqual({ seen: 'trees' })
  expect(events).toEqual(['tool-started', 'tool-finished'])
  expect(agent.snapshot().messages).toEqual([])
  await expect(agent.executeExternalTool('look', '')).rejects.toThrow('"Blind"')
  await expect(agent.executeExternalTool('fly', '')).rejects.toThrow('Unknown tool: fly.')
  await expect(agent.executeExternalTool('fly', '', tool)).rejects.toThrow(
    'External tool implementation does not match the requested name.',
  )
})

test('an agent looks at several things at once, but changes one after the other', async () => {
  const log: string[] = []
  const names = ['read_files', 'glob', 'editor', 'run_commands', 'search_codebase']
  const tools = names.map((name): AgentTool => {
    const tool = createTestTool(name, async () => {
      log.push(`+${name}`)
      // Gives other calls a turn between start and end. Without this pause each tool would log
      // both marks at once, and overlapping calls would look like consecutive ones.
      await new Promise(setImmediate)
      log.push(`-${name}`)
    })
    const parallel = name !== 'editor' && name !== 'run_commands'
    return { ...tool, declaration: { owner: 'application', parallel } }
  })
  await call(
    names.map((name) => callTool(name)),
    { tools },
  )
  // The first two start together. 'editor' waits until both have ended and then runs alone, as
  // does 'run_commands'. 'search_codebase' could overlap with others, but it comes after a call
  // that has to finish first, so order is kept.
  expect(log.join(' ')).toBe(
    '+read_files +glob -read_files -glob +editor -editor +run_commands -run_commands +search_codebase -search_codebase',
  )
})
