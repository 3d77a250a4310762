/*
 * Checks how the engine behaves for a person who is signed in with a ChatGPT plan: when keys end,
 * when the account changes and when the plan is used up. A local identity service issues the keys,
 * and a strict model server accepts a request by asking that service about its key. `openWorld`
 * ties both to an engine with one running session, and hands out what a test needs to end keys, to
 * add people and to change the account. The tests read the outcome from the answers and from the
 * recorded requests.
 */
import { type SessionConfig, TarvoCore } from '@loomdesk/engine-core'
import { createTool } from '@loomdesk/engine-shared'
import { expect, onTestFinished, test, vi } from 'vitest'
import { useFolder } from '../support/folder.ts'
import { startIdentityService } from '../support/identityService.ts'
import { startModelServer } from '../support/modelServer/index.ts'

/** A program whose person is signed in with a ChatGPT plan. */
async function openWorld(more: Partial<SessionConfig> = {}) {
  const identity = await startIdentityService()
  const signIn = () => identity.signIn().access_token
  let key = signIn()
  const server = await startModelServer({ strict: true, acceptsKey: identity.acceptsKey })
  const cwd = useFolder()
  const core = await TarvoCore.create({ dataDir: cwd })
  // The engine goes first, so that it makes no more requests when the servers close.
  onTestFinished(async () => {
    await core.dispose()
    await server.close()
    await identity.close()
  })
  const renewals: string[] = []
  const config: SessionConfig = {
    sessionId: 'chat',
    providerId: 'openai-codex',
    modelId: 'gpt-6-sol',
    baseUrl: `${server.origin}/backend-api/codex`,
    cwd,
    reasoningEffort: 'high',
    // Renews the key just if the refused one is still the current one. If two requests are refused
    // with the same old key, the first caller renews it and the second gets that new key, without
    // another sign-in.
    async apiKeyResolver(refusedKey) {
      if (refusedKey === key) renewals.push((key = signIn()))
      return key
    },
    ...more,
  }
  await core.start({ config, interactive: true })
  return {
    core,
    server,
    renewals,
    send: (prompt: string) => core.send({ sessionId: 'chat', prompt }),
    endKey: identity.endSignIns,
    /** Somebody else, who is signed in as well. `beforeRenewal` comes before each of their new keys. */
    async addPerson(sessionId: string, beforeRenewal: () => Promise<unknown>) {
      // This key belongs to the added person alone, so one person's renewal does not help another.
      let own = signIn()
      const apiKeyResolver = async (refusedKey?: string) => {
        if (refusedKey !== own) return own
        await beforeRenewal()
        return (own = signIn())
      }
      await core.start({ config: { ...config, sessionId, apiKeyResolver }, interactive: true })
    },
    changeAccount(accountId: string) {
      // The person has to change before the sign-in, so that the new key is issued for the new
      // account.
      identity.person = { accountId, email: `${accountId}@example.com` }
      key = signIn()
    },
  }
}

test('a key that ends in the middle of a turn is renewed, and no command runs twice', async () => {
  const { core, server, renewals, send, endKey } = await openWorld({ fastMode: true })
  const commands: unknown[] = []
  const run = createTool({
    name: 'run',
    description: 'Runs a command.',
    inputSchema: { type: 'object', properties: { number: { type: 'number' } } },
    execute: async (input) => {
      commands.push(input)
      // The tenth command ends the keys while the turn is running, so the request that carries its
      // result is refused.
      if (commands.length === 10) endKey()
      return 'ok'
    },
  })
  await core.addSessionTools('chat', [run])
  const numbers = Array.from({ length: 30 }, (_, number) => ({ number }))
  const spawn = { call: 'spawn_agent', input: { task: 'Count.' } }
  const steps = numbers.map((input) => [{ think: `Number ${input.number}.` }, { call: 'run', input }])
  server.play({ Go: [...steps, spawn, 'Done.'], Count: ['Three.'] })

  expect(await send('Go.')).toMatchObject({ finishReason: 'completed', text: 'Done.' })
  expect(commands).toEqual(numbers)
  expect(renewals).toHaveLength(1)
  // The 34 requests are 30 that bring a command, one that starts the other agent, one for the last
  // answer, one by that agent itself, and one repetition after the refusal.
  const bodies = server.requests.map(({ body }) => body)
  // The refused one stands there twice.
  expect(bodies).toHaveLength(30 + 1 + 1 + 1 + 1)
  expect(bodies.every(({ service_tier: tier }) => tier === 'priority')).toBe(true)
  // The main conversation and the agent that it starts have a cache key each, and keep it through
  // all their requests.
  expect(new Set(bodies.map(({ prompt_cache_key: key }) => key)).size).toBe(2)
})

test('people who share a program each get a key of their own when all have ended', async () => {
  const { core, server, endKey, addPerson } = await openWorld()
  // Nobody gets a new key before two requests have arrived. Both people are thus refused first,
  // and their renewals overlap.
  const everybodyIsRefused = () => vi.waitFor(() => expect(server.requests.length).toBeGreaterThanOrEqual(2))
  for (const name of ['ada', 'bert']) await addPerson(name, everybodyIsRefused)
  endKey()
  server.play({ ada: ['One.'], bert: ['Two.'] })
  const ends = await Promise.all(['ada', 'bert'].map((name) => core.send({ sessionId: name, prompt: name })))
  expect(ends.map((end) => end?.text)).toEqual(['One.', 'Two.'])
})

test('a conversation goes on with another account, which cannot read the thoughts of the first one', async () => {
  const { server, send, changeAccount } = await openWorld()
  // A list instead of an object answers the messages in their order, whatever they say.
  server.play([[{ think: 'Easy.' }, 'One.'], [{ think: 'Easy, too.' }, 'Two.'], 'Three.'])
  await send('One?')
  changeAccount('bert')
  expect(await send('Two?')).toMatchObject({ text: 'Two.' })
  expect(await send('Three?')).toMatchObject({ text: 'Three.' })
  // Of the two thoughts before the last request, just the one of the second account is sent along.
  // With none at all, `match` would give null and the check would fail as well.
  expect(JSON.stringify(server.requests.at(-1)?.body.input).match(/"encrypted_content"/g)).toHaveLength(1)
})

test.each([
  { name: 'at once', before: [] },
  { name: 'before the first word', before: [{ think: 'Hm.' }] },
  { name: 'in the middle of an answer', before: ['I begin'] },
])('a plan that is used up says when it goes on: $name', async ({ before }) => {
  const { server, send } = await openWorld()
  // The server names the time in seconds, here two hours ahead, while `retryAt` counts
  // milliseconds, hence the factor 1000 below. A missing `retryAt` counts as 0 and lies far
  // outside the minute that is allowed.
  const resetsAt = Math.ceil(Date.now() / 1000) + 7200
  const error = { type: 'usage_limit_reached', code: 'usage_limit_reached', resets_at: resetsAt }
  server.play([[...before, { fail: 429, message: 'The usage limit has been reached', error }]])
  const result = await send('Go.')
  expect(result?.error).toMatchObject({ kind: 'credit', message: 'The plan is used up for now.' })
  expect(Math.abs((result?.error?.retryAt ?? 0) - resetsAt * 1000)).toBeLessThan(60_000)
  // A plan that is used up is not tried again, even if part of an answer had already arrived.
  expect(server.requests).toHaveLength(1)
})
