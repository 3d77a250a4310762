/*
 * Lets a main agent start others and reads from the server's request list which model and which
 * account each request used. Scripts are keyed by the words a conversation opens with, so the
 * parent ("Go") and its agents ("Count") draw on separate replies. The parent's tool results then
 * show what became of each agent. The tests cover a chosen model, a profile with fallbacks and an
 * agent that fails.
 */
import { type SessionConfig, TarvoCore } from '@loomdesk/engine-core'
import { parseConfiguredAgentConfig } from '@loomdesk/engine-core/agents'
import { expect, onTestFinished, test } from 'vitest'
import { useFolder } from '../support/folder.ts'
import { type ModelRequest, startModelServer } from '../support/modelServer/index.ts'

const sessionId = 'chat'

/** A program with two accounts. The second one lacks most models. */
async function openWorld(more: Partial<SessionConfig> = {}) {
  const folder = useFolder()
  const server = await startModelServer()
  const core = await TarvoCore.create({ dataDir: folder })
  onTestFinished(async () => {
    await core.dispose()
    await server.close()
  })
  const connect = (apiKey: string) => ({ providerId: 'openai-compatible', apiKey, baseUrl: server.url })
  const config: SessionConfig = {
    ...connect('sk-own'),
    sessionId,
    cwd: folder,
    modelId: 'large',
    reasoningEffort: 'high',
    // Only the model named small belongs to the second account. For other names the empty string
    // says that there is no special provider.
    resolveModelProvider: ({ modelId }) => (modelId === 'small' ? 'second' : ''),
    resolveProviderConnection: () => connect('sk-second'),
    ...more,
  }
  // Gives one line per request in order of arrival, such as "small Bearer sk-second", so that
  // model and key are checked as a pair.
  const listModels = () =>
    server.requests.map(({ body, headers }) => `${(body as { model: string }).model} ${headers.authorization}`)
  return { core, server, config, listModels }
}

const answer = ({ body }: ModelRequest) => ((body as { model: string }).model === 'small' ? { fail: 400 } : 'Three.')

/**
 * The default task begins with "Count", which is what leads the new agent to its own script.
 */
const spawn = (input: object) => ({ call: 'spawn_agent', input: { task: 'Count.', ...input } })

test('an agent works on the model that was asked for, by the account that offers it', async () => {
  const { core, server, config, listModels } = await openWorld()
  server.play({ Go: [spawn({ model: 'small' }), spawn({ model: 'gone' }), 'Done.'], Count: ['Three.'] })
  const { result } = await core.start({ config, prompt: 'Go.' })
  // Four requests: the parent asks for small, the agent answers on small, the parent asks for
  // gone, and the parent finishes. The agent for gone is refused before it sends anything, so it
  // adds no line.
  expect(listModels()).toEqual([
    'large Bearer sk-own',
    'small Bearer sk-second',
    ...Array(2).fill('large Bearer sk-own'),
  ])
  expect(result?.toolCalls.map(({ error }) => error)).toEqual([
    undefined,
    expect.stringContaining('No configured provider for subagent model "gone".'),
  ])
})

test('an agent of a profile has its tools alone, and the next model takes over where one fails', async () => {
  const profile = parseConfiguredAgentConfig(
    '---\nname: Scribe\ndescription: Writes.\ntools: [read_files]\nmodels: [{ modelId: gone }, { modelId: small }, { modelId: large }]\n---\nYou write.',
  )
  const { core, server, config, listModels } = await openWorld({ configuredAgentProfiles: [profile] })
  const call = { call: 'subagent_scribe', input: { task: 'Count.' } }
  // The profile's tool has to be loaded through tool_search before the parent can call it. Both
  // agent scripts use the same function, so the reply depends on the model alone, whichever script
  // matches.
  server.play({
    Go: [{ call: 'tool_search', input: { name: 'subagent_scribe', load: true } }, call, 'Done.'],
    Count: [answer],
    'Model fallback': [answer],
  })
  const { result } = await core.start({ config, prompt: 'Go.' })
  expect(result?.toolCalls.at(-1)?.output).toMatchObject({ text: 'Three.', finishReason: 'completed' })
  // The first two requests are the parent's. The agent then fails on small and succeeds on large,
  // while gone, the first in the profile, leads to no request.
  expect(listModels().slice(2, 4)).toEqual(['small Bearer sk-second', 'large Bearer sk-own'])
  // Index 3 is the agent's request on large, the one that succeeded. Its tools are split off so
  // that the text check sees only the rest.
  const { tools = [], ...request } = (server.requests[3]?.body ?? {}) as { tools?: { function: { name: string } }[] }
  expect(tools.map((tool) => tool.function.name)).toEqual(['read_files', 'tool_search'])
  expect(JSON.stringify(request)).toContain('You write.')
})

test('the conversation of an agent that could not finish says why', async () => {
  const { core, server, config } = await openWorld()
  server.play({ Go: [spawn({}), 'Done.'], Count: [{ fail: 400 }] })
  const { result } = await core.start({ config, prompt: 'Go.' })
  const [{ output } = {}] = result?.toolCalls ?? []
  expect(output).toMatchObject({ error: expect.stringContaining('HTTP 400') })
  const { subagentSessionId, error } = output as { subagentSessionId: string; error: string }
  const messages = await core.readMessages(subagentSessionId)
  // The error text that the parent got as tool output must also close the agent's own stored
  // conversation, word for word.
  expect(messages.at(-1)).toMatchObject({ role: 'assistant', content: [{ type: 'text', text: error }] })
})
