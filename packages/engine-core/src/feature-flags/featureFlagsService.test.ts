/*
 * Exercises the feature flag service against a provider whose requests stay open until the test
 * settles them, so overlapping polls finish in a chosen order. The first test switches users while
 * answers are outstanding; the second carries flags through a cache file into new service
 * instances. Request order matters, since answers are picked by index.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { TelemetryEvent } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { FeatureFlagsService } from './featureFlagsService.ts'

/** Answers when the test says so. */
class Provider {
  readonly requests: (PromiseWithResolvers<object> & { userId?: string })[] = []

  async getAllFlagsAndPayloads({ context: { userId } }: { context: { userId?: string } }) {
    const answer = Promise.withResolvers<object>()
    this.requests.push({ ...answer, userId })
    return answer.promise
  }
}

test('flags are those of the user who was asked for last, and of nobody else meanwhile', async () => {
  const provider = new Provider()
  const service = new FeatureFlagsService({ provider, context: { userId: 'ann' } })
  const first = service.poll()
  // Resolves without a request, because the first poll stamped ann and the time before awaiting; a
  // second request would hang here.
  await service.poll('ann')
  provider.requests[0]?.resolve({ featureFlags: { fast: true } })
  await first
  expect(service.getFeatureFlag('fast')).toBe(true)

  const bob = service.poll('bob')
  expect(service.getFeatureFlag('fast')).toBeUndefined()
  const cara = service.poll('cara')
  // Bob's poll still resolves, but its answer is dropped because cara's poll has replaced the
  // cache object it compares against.
  provider.requests[1]?.resolve({ featureFlags: { fast: 'bob' } })
  await bob
  expect(service.getFeatureFlag('fast')).toBeUndefined()
  provider.requests[2]?.reject(new Error('offline'))
  await expect(cara).rejects.toThrow('offline')
  expect(service.getFeatureFlag('fast')).toBeUndefined()

  // The failure restored the empty cache, whose user is null, so cara is requested again. Nothing
  // settles this one, hence no await.
  void service.poll('cara')
  expect(provider.requests.map(({ userId }) => userId)).toStrictEqual(['ann', 'bob', 'cara', 'cara'])
})

test('a restart has the flags of the last one, and each change is reported once', async () => {
  const cacheFilePath = join(useFolder(), 'cache', 'flags.json')
  const captured: TelemetryEvent[] = []
  const telemetry = { capture: (event: TelemetryEvent) => void captured.push(event) }
  const flags = { featureFlags: { fast: true, odd: 1 }, featureFlagPayloads: { fast: { lanes: [2] } } }
  await new FeatureFlagsService({ provider: { getAllFlagsAndPayloads: async () => flags }, cacheFilePath }).poll('ann')

  const provider = new Provider()
  const restarted = new FeatureFlagsService({ provider, cacheFilePath, telemetry })
  // The payload wins over the plain value true, while telemetry reports true. The second read is
  // deeply equal and adds no event.
  expect([restarted.getFeatureFlag('fast'), restarted.getFeatureFlag('fast')]).toStrictEqual([
    { lanes: [2] },
    { lanes: [2] },
  ])
  expect(captured.map(({ properties }) => properties)).toStrictEqual([
    { $feature_flag: 'fast', $feature_flag_response: true },
  ])
  await restarted.poll('ann')
  expect(provider.requests).toStrictEqual([])

  const isOther = new FeatureFlagsService({ provider, cacheFilePath, context: { userId: 'bob' } })
  expect(isOther.getFeatureFlag('odd')).toBeUndefined()
  // 3e10 ms is about 347 days ahead. Age is an absolute difference, so this exceeds the seven-day
  // limit.
  const ofNextYear = JSON.stringify({ version: 1, updatedAt: Date.now() + 3e10, flagsPayload: flags })
  for (const cache of ['{"version":1,', ofNextYear]) {
    writeFileSync(cacheFilePath, cache)
    expect(new FeatureFlagsService({ provider, cacheFilePath }).getFeatureFlag('odd')).toBeUndefined()
  }
})
