/*
 * Checks how the windows of a plan are read, first on single raw values and then through a whole
 * refresh against local identity and model servers. The second test publishes into a real
 * `UsageLimits` and reads the result back from there.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { startIdentityService } from '../../../test/support/identityService.ts'
import { startModelServer } from '../../../test/support/modelServer/index.ts'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import type { ProviderRecord } from '../providers/index.ts'
import { codexWindow, refreshOpenAICodexPlanUsage } from './codexPlanUsage.ts'
import { UsageLimits } from './usageLimits.ts'

// The rows cover both known lengths, a share above 100 and one below 0, which are clamped, and a
// length that is not finite, which ends in `unknown`. A numeric reset counts seconds, so 0 is the
// start of 1970, while a text passes unchanged.
test.each([
  [{ used_percent: 12.5, limit_window_seconds: 604_800, reset_at: 0 }, 'unified-7d', 12.5, '1970-01-01T00:00:00.000Z'],
  [{ used_percent: 120, limit_window_seconds: 18_000, reset_at: '2027-01-03' }, 'unified-5h', 100, '2027-01-03'],
  [{ used_percent: -1, limit_window_seconds: 3600 }, 'codex-window-primary-3600', 0, undefined],
  [{ used_percent: 1, limit_window_seconds: Infinity }, 'codex-window-primary-unknown', 1, undefined],
])('the window %j of a plan is called %s', (raw, id, usedPercent, resetsAt) => {
  expect(codexWindow('primary', raw)).toEqual({ id, unit: 'window', usedPercent, resetsAt })
})

test('a plan says what is left of it, and what the service refuses changes nothing', async () => {
  const identity = await startIdentityService()
  const server = await startModelServer({ acceptsKey: identity.acceptsKey })
  vi.stubEnv('LOOMDESK_CHATGPT_URL', `${server.origin}/backend-api`)
  onTestFinished(async () => {
    vi.unstubAllEnvs()
    await server.close()
    await identity.close()
  })
  const base = openTestBase()
  const limits = new UsageLimits(base)
  const key = identity.signIn().access_token
  const record = { name: '', alias: '', authMode: 'oauth-native' } as const
  // Only `plan` may be asked: `new` still waits for its sign-in, and `other` is of another type.
  // That is why one refresh makes a single request.
  const records: ProviderRecord[] = [
    { ...record, id: 'new', type: 'openai-codex-oauth' },
    { ...record, id: 'plan', type: 'openai-codex-oauth' },
    { ...record, id: 'other', type: 'openai', authMode: 'api-key' },
  ]
  const providers = {
    listProviders: () => records,
    waitsForSignIn: (id: string) => id === 'new',
    resolveApiKey: async () => key,
  }
  const refresh = () => refreshOpenAICodexPlanUsage({ ...base, providers, limits }, new AbortController().signal)
  const read = () => limits.limitsFor({ id: 'plan', serviceId: 'openai-codex' }, Date.now())
  await refresh()
  const known = read()
  expect(known).toMatchObject({
    planQuota: true,
    planName: 'Plus',
    windows: [
      { id: 'unified-5h', usedPercent: 42 },
      { id: 'unified-7d', usedPercent: 7 },
    ],
  })
  expect(server.requests).toMatchObject([{ headers: { 'chatgpt-account-id': 'account-1' } }])
  // The key stays the same but is no longer accepted. The second request still reaches the server,
  // so the equal limits afterwards show that a refusal overwrites nothing.
  identity.endSignIns()
  await refresh()
  expect(server.requests).toHaveLength(2)
  expect(read()).toEqual(known)
})
