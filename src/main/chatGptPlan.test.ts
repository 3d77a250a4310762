/*
 * Runs the whole application against a local identity service and a local model server, for a
 * provider that is signed in to rather than given a key. `open` starts both servers, points the
 * application at them through environment variables, signs in and creates a session. A test then
 * scripts the model's answers with `server.play`, sends a message with `ask`, and reads the
 * requests that the server has recorded or the files that the agent has written. The model server
 * asks the identity service about keys, so a test can have a key refused while a turn runs.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startIdentityService } from '../../test/support/identityService.ts'
import { startModelServer } from '../../test/support/modelServer/index.ts'
import { openApplication } from '../../test/support/openApplication.ts'
import { openTestBase } from '../../test/support/serviceBase.ts'
import { describeProvider, MODEL } from '../../test/support/sessionServices.ts'

const PLAN = { providerId: 'plan', modelId: 'gpt-6-sol' }

/** Somebody who is signed in with their ChatGPT plan, and has another provider as well. */
async function open() {
  const identity = await startIdentityService()
  let endedKey: string | undefined
  // Reads `endedKey` anew at each call, so a key can be ended long after the server has started.
  // Until then it is undefined, and the identity service alone decides.
  const acceptsKey = (key: string) => key !== endedKey && identity.acceptsKey(key)
  const server = await startModelServer({ strict: true, acceptsKey })
  // Set before the application opens, so that whatever it reads at its start already leads to the
  // local servers.
  vi.stubEnv('LOOMDESK_OPENAI_AUTH_URL', identity.url)
  vi.stubEnv('LOOMDESK_CHATGPT_URL', `${server.origin}/backend-api`)
  const { providers } = describeProvider(server.url)
  const plan = {
    id: PLAN.providerId,
    type: 'openai-codex-oauth',
    name: 'ChatGPT',
    models: [PLAN.modelId],
    reportedModelContextWindows: { [PLAN.modelId]: 272_000 },
  }
  const base = openTestBase({ settings: { 'profiles.seeded': true, providers: [plan, ...providers] } })
  const { world, invoke, close } = await openApplication(base)
  // The application closes first, so that it never runs on without its servers. The variables are
  // put back last.
  onTestFinished(async () => {
    await close()
    await server.close()
    await identity.close()
    vi.unstubAllEnvs()
  })
  const { access_token: access, refresh_token: refresh } = identity.signIn()
  // By its time the key outlives the test, so only a refusal by the server can bring about a
  // renewal.
  const credentials = { access, refresh, expires: Date.now() + identity.keyLifetimeMs }
  await world.providers.changeSignIn(PLAN.providerId, () => credentials)
  const { id: sessionId } = await invoke('session:create', {
    projectPath: base.root,
    environmentId: 'local',
    mode: 'yolo',
    ...PLAN,
  })
  return {
    base,
    identity,
    server,
    invoke,
    sessionId,
    /** The service takes the person's key no longer, though it should be valid for an hour. */
    endKey: () => (endedKey = access),
    /** Answers how fast each request of the turn wanted its answer, without the question for a title. */
    async ask(text: string) {
      // Taken before the message is sent: the poll below waits for a higher count, which is how
      // `ask` knows that the turn has ended.
      const turns = (await invoke('session:readTurns', { sessionId })).length
      // Emptied in place, because the server goes on adding to this same array. What is left at
      // the end belongs to this turn alone.
      server.requests.length = 0
      await invoke('session:send', { sessionId, text })
      await expect
        .poll(async () => (await invoke('session:readTurns', { sessionId })).length, { timeout: 10_000 })
        .toBeGreaterThan(turns)
      // The question for a title carries no tools and drops out here. A request without a tier
      // still counts, as `[undefined]`, since flattening removes only the inner array.
      return server.requests.flatMap(({ body }) => (body.tools ? [body.service_tier] : []))
    },
  }
}

test('a key that ends in the middle of a turn is renewed once, and no command runs twice', async () => {
  const { base, identity, server, endKey, ask } = await open()
  // Each command appends, so one that ran twice would leave its word twice in `ran.txt`.
  const commands = ['one', 'two', 'three'].map((word) => `echo ${word} >> ran.txt`)
  const steps = commands.map((command) => [{ call: 'run_commands', input: { commands: [command] } }])
  // The second step is a function: it ends the key at the moment the model answers, then gives the
  // usual step. The refusal thus meets a turn that has already run a command.
  server.play([...steps.map((step, index) => (index === 1 ? () => (endKey(), step) : step)), 'Done.'])
  await ask('Go')
  expect(readFileSync(join(base.root, 'ran.txt'), 'utf8')).toBe('one\ntwo\nthree\n')
  expect(identity.spentTokens).toHaveLength(1)
})

test('fast mode counts from the next turn on, and ends with a model that has none', async () => {
  const { server, invoke, sessionId, ask } = await open()
  // The first message takes two of these answers, the command and `One.`, hence two requests with
  // a tier. The others take one each.
  server.play([[{ call: 'run_commands', input: { commands: ['true'] } }], 'One.', 'Two.', 'Three.'])
  const setFast = (enabled: boolean) => invoke('session:setFastMode', { sessionId, enabled })
  const isFast = async () => (await invoke('session:get', { sessionId }))?.fastMode

  await setFast(true)
  expect(await ask('One?')).toEqual(['priority', 'priority'])
  await setFast(false)
  expect(await ask('Two?')).toEqual([undefined])
  await setFast(true)
  expect(await isFast()).toBe(true)
  await invoke('session:setModel', { sessionId, ...MODEL })
  expect(await isFast()).toBe(false)
  await expect(setFast(true)).rejects.toThrow('Fast mode is not supported by provider a.')
  const fastModels = (await invoke('provider:modelOptions')).filter(({ hasFastMode }) => hasFastMode)
  // The same model takes more from those who pay by the token.
  expect(fastModels).toMatchObject([{ ...PLAN, contextWindow: 272_000 }])
})

test('the advisor hears what the conversation has used, without its tools, and only of the session’s own model', async () => {
  const { server, invoke, sessionId, ask } = await open()
  // Some 2000 characters, enough for the advisor to be told of a token count with at least three
  // digits.
  const command = `echo ${'loud '.repeat(400)}`
  server.play({ Look: [{ call: 'run_commands', input: { commands: [command] } }, 'Loud.'] })
  await ask('Look.')
  server.play(['Read less of the log.'])
  // `more` is spread last, so `advise(MODEL)` replaces the provider and model of the plan.
  const advise = (more: object = {}) => invoke('session:advise', { sessionId, ...PLAN, ...more })
  expect(await advise()).toEqual({ text: 'Read less of the log.' })
  const body = server.requests.at(-1)?.body
  expect(body?.tools).toBeUndefined()
  expect(JSON.stringify(body?.input)).toMatch(/about \d{3,} tokens: a tool answered .*loud loud/)

  // The session still has the model of the plan here, so the mismatch is what fails. The same call
  // at the end passes this check, because the session has changed to `MODEL`, and fails for its
  // provider.
  await expect(advise(MODEL)).rejects.toThrow('must match the live session selection')
  await invoke('session:setSpendLimit', { sessionId, spendLimitUsd: 1 })
  await expect(advise({ sessionCostCeilingUsd: 2 })).rejects.toThrow('exceeds the session remaining spend limit')
  await invoke('session:setModel', { sessionId, ...MODEL })
  await expect(advise(MODEL)).rejects.toThrow('Advisor is not supported by provider a.')
})

test('the model of a plan can check what its agents do unasked', async () => {
  const { base, server, invoke, sessionId, ask } = await open()
  await invoke('config:set', { key: 'permissions.auxiliaryRiskClassifier', value: true })
  await invoke('session:setMode', { sessionId, mode: 'auto' })
  const edit = { call: 'apply_patch', input: { input: '*** Begin Patch\n*** Add File: a.txt\n+One\n*** End Patch' } }
  // The agent's turn takes the answers under `edit`, and the question about risk takes the one
  // under `*`. Nobody approves anything in this test, so the patch has to get through on that
  // verdict.
  server.play({ edit: [edit, 'Done.'], '*': ['{"verdict":"allow"}'] })
  await ask('edit')
  expect(readFileSync(join(base.root, 'a.txt'), 'utf8')).toBe('One\n')
})
