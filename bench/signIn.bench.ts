/*
 * Measures how long 20 simultaneous requests for an account's key take when the stored one has
 * expired, against a single request. A local identity service plays the provider and delays its
 * answers by 100 ms. Each measured run signs in anew and stores expired credentials, so the token
 * manager has to fetch a key.
 */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { ProviderSettingsManager, RuntimeOAuthTokenManager } from '@loomdesk/engine-llms'
import { startIdentityService } from '../test/support/identityService.ts'
import { makeFolderOnDisk, type Measurement, timeByTurns } from './measure.ts'

const ROUNDS = 15
const SESSIONS = 20
/** A fast answer of a service that is far away. */
const ANSWER_MS = 100

export const title = 'Signed-in accounts'

/** How long sessions wait for the key of an account whose last one has ended. */
export async function bench(): Promise<Measurement[]> {
  const folder = makeFolderOnDisk()
  const service = await startIdentityService()
  service.beforeAnswer = () => sleep(ANSWER_MS)
  // Set before the manager exists, so that renewals go to the local service; deleted again at the
  // end.
  process.env.LOOMDESK_OPENAI_AUTH_URL = service.url
  const providerSettingsManager = new ProviderSettingsManager({ filePath: join(folder, 'providers.json') })
  const manager = new RuntimeOAuthTokenManager({ providerSettingsManager })
  const provider = 'openai-codex'
  const ask = async (sessions: number) => {
    const { access_token: accessToken, refresh_token: refreshToken } = service.signIn()
    // An expiry of 1 lies in 1970, whatever the unit, so the saved token is out of date at once.
    providerSettingsManager.saveProviderSettings({ provider, auth: { accessToken, refreshToken, expiresAt: 1 } })
    const request = () => manager.resolveProviderApiKey({ providerId: provider })
    // All requests start together and the slowest ends the time. Twenty renewals in a row would
    // take at least 2,000 ms against 100 for one, so the goal of 1.1 times needs a shared wait.
    await Promise.all(Array.from({ length: sessions }, request))
  }
  try {
    const times = await timeByTurns(ROUNDS, { one: () => ask(1), many: () => ask(SESSIONS) })
    return [
      {
        name: `a new key for ${SESSIONS} sessions`,
        value: times.many,
        unit: 'ms',
        baseline: { name: 'for one', value: times.one },
        goal: { underTimes: 1.1 },
      },
    ]
  } finally {
    delete process.env.LOOMDESK_OPENAI_AUTH_URL
    await service.close()
    await rm(folder, { recursive: true })
  }
}
