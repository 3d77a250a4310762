/*
 * Compares how soon a turn's first model request leaves under a signed-in subscription and under a
 * plain API key. Both providers lead to the same local model server, while an identity service
 * handles the sign-in. After a device login, each provider gets one session, and the rounds
 * alternate between them. The clock stops when the request reaches the server, and the remainder
 * of the turn is waited for in steps of its own.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { provisionFileKey } from '../src/main/secrets/index.ts'
import { startIdentityService } from '../test/support/identityService.ts'
import { startModelServer } from '../test/support/modelServer/index.ts'
import { OFFLINE } from '../test/support/offline.ts'
import { makeFolderOnDisk, type Measurement, timeByTurns } from './measure.ts'
import { openWithoutWindow } from './services.ts'

const ROUNDS = 40
const MODELS = { plan: 'gpt-6-sol', key: 'pretend-large' }

export const title = 'A subscription'

/** How much later a turn's first request leaves when its key is asked for each time. */
export async function bench(): Promise<Measurement[]> {
  const folder = makeFolderOnDisk()
  const identity = await startIdentityService()
  await using server = await startModelServer()
  // Both variables are set before the services open, so that sign-in and subscription requests
  // stay on the local servers.
  process.env.LOOMDESK_OPENAI_AUTH_URL = identity.url
  process.env.LOOMDESK_CHATGPT_URL = `${server.origin}/backend-api`
  const [dataDir, projectPath] = [join(folder, 'data'), join(folder, 'project')]
  for (const path of [dataDir, projectPath]) mkdirSync(path)
  const providers = [
    { id: 'plan', type: 'openai-codex-oauth', name: 'Plan', models: [MODELS.plan] },
    { id: 'key', type: 'openai', name: 'Key', baseUrl: server.url, models: [MODELS.key] },
  ]
  writeFileSync(join(dataDir, 'config.json'), JSON.stringify({ ...OFFLINE, providers }))
  provisionFileKey(dataDir)
  const { invoke, onEvent, close } = await openWithoutWindow({ dataDir, homeDir: join(folder, '.tarvo') })
  try {
    await invoke('provider:upsert', { id: 'key', type: 'openai', name: 'Key', baseUrl: server.url, apiKey: 'any' })
    const { loginId, userCode, intervalMs } = await invoke('provider:deviceAuthStart', { id: 'plan' })
    // This plays the person who types the code on the provider's page. Without it the loop below
    // would never see a connected account.
    identity.enterCode(userCode)
    // The first poll happens at once, and later ones keep to the interval that the service asked
    // for.
    while (!(await invoke('provider:deviceAuthPoll', { id: 'plan', loginId })).connected) await sleep(intervalMs)

    const createSession = async (providerId: keyof typeof MODELS) => {
      const place = { projectPath, environmentId: 'local', title: 'Trial' }
      return (await invoke('session:create', { ...place, providerId, modelId: MODELS[providerId] })).id
    }
    const sessions = { plan: await createSession('plan'), key: await createSession('key') }
    /** Ends when the request is there. The rest of the turn counts for nobody. */
    const ask = async (sessionId: string) => {
      const arrived = Promise.withResolvers<void>()
      // The script is set anew for each message, because its function has to resolve the promise
      // of this very call. The server runs it when the request comes in.
      server.play({ '*': [() => (arrived.resolve(), ['Done.'])] })
      await invoke('session:send', { sessionId, text: 'Hello' })
      await arrived.promise
    }
    // Holds the end of the turn begun last, already settled at first so that it can be awaited at
    // any time.
    let lastTurn = Promise.resolve()
    const askAtRest = async (sessionId: string) => {
      const ended = Promise.withResolvers<void>()
      // Subscribed before the message leaves, so that the end cannot be missed. The listener takes
      // the end of any session's turn, which works because one turn runs at a time.
      const leave = onEvent(({ kind }) => kind === 'session-turn' && ended.resolve())
      await ask(sessionId)
      // The promise is stored and not awaited, so the timed step ends with the request. `finally`
      // drops the listener once the turn is over.
      lastTurn = ended.promise.finally(leave)
    }
    // The order of these entries matters: each `restOf` step lets a turn finish before the next
    // message, or two turns would overlap and disturb each other's times. The times of those steps
    // are not used.
    const { plan, key } = await timeByTurns(ROUNDS, {
      plan: () => askAtRest(sessions.plan),
      restOfPlan: () => lastTurn,
      key: () => askAtRest(sessions.key),
      restOfKey: () => lastTurn,
    })
    return [
      {
        name: 'from the message to its first request',
        value: plan,
        unit: 'ms',
        baseline: { name: 'the same with a key', value: key },
        goal: { underTimes: 1.05 },
      },
    ]
  } finally {
    await close()
    await identity.close()
    rmSync(folder, { recursive: true, force: true })
  }
}
