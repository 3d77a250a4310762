/*
 * Takes CatalogLoader through two failed loads and a good one, with a test server for the
 * catalogue and a wait that records its length instead of sleeping. Afterwards the known model
 * must have its window and price, and the provider without a list must have got one.
 */
import { modelCatalogUrl } from '@loomdesk/ipc/areas/provider'
import { expect, onTestFinished, test } from 'vitest'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { createMemorySecretStore } from '../secrets/index.ts'
import { CatalogLoader } from './catalogLoader.ts'
import { ModelRefresher } from './modelRefresher.ts'
import { ProviderStore } from './providerStore.ts'
import { serve } from './testProviders.fixture.ts'

test('a catalogue that fails at first is loaded later, and its models get their windows and prices', async () => {
  const newModel = { tool_call: true, limit: { context: 300_000 }, cost: { input: 1, output: 2 } }
  // One answer for each load in turn: an error status, JSON that breaks off in the middle, and a
  // whole catalogue.
  const answers: unknown[] = [500, Buffer.from('{"groq":{"mod'), { groq: { models: { new: newModel } } }]
  const server = await serve({ '/catalog': () => answers.shift(), '/v1/models': { data: [{ id: 'late' }] } })
  const base = openTestBase()
  await base.config.set(modelCatalogUrl, `${server.origin}/catalog`)
  const providers = new ProviderStore({ ...base, secrets: createMemorySecretStore() })
  const waits: number[] = []
  const loaded = Promise.withResolvers<void>()
  const loader = new CatalogLoader({
    ...base,
    providers,
    refresher: new ModelRefresher({ ...base, providers }),
    // The first two waits return at once, so the next load follows directly. The third never
    // resolves, which holds the loop after the good load; another round would find no answer left.
    async wait(milliseconds) {
      waits.push(milliseconds)
      if (waits.length < 3) return
      loaded.resolve()
      await new Promise(() => {})
    },
  })
  onTestFinished(() => loader.dispose())

  // Without providers, start returns before it marks itself as started, so the second call below
  // can still begin.
  loader.start()
  expect(server.requests).toEqual([])
  const groq = { type: 'openai-compatible', name: 'Groq', baseUrl: 'https://api.groq.com/openai/v1' } as const
  const { id } = await providers.upsertProvider(groq)
  await providers.updateRecord(id, () => ({ models: ['new'] }))
  expect(providers.listModelOptions()).toMatchObject([{ contextWindow: undefined, pricing: undefined }])
  // Its first question was in vain.
  const unlisted = await providers.upsertProvider({ type: 'openai-compatible', name: 'Late', baseUrl: server.url })

  loader.start()
  await loaded.promise
  // The wait is a minute times 2 ** (failures - 1): 60_000 after one failure, 120_000 after two.
  // Success sets the count back to 0 and waits 24 hours.
  expect(waits).toEqual([60_000, 120_000, 86_400_000])
  expect(providers.listModelOptions()).toMatchObject([{ contextWindow: 300_000, pricing: { input: 1, output: 2 } }])
  // Polled because the loader does not await refreshUnlistedProviders, so the list may arrive
  // after the load has ended.
  await expect.poll(() => providers.requireRecord(unlisted.id).models).toEqual(['late'])
  await expect
    .poll(() => base.events)
    .toMatchObject(
      [id, unlisted.id].map((providerId) => ({ kind: 'provider-models-updated', payload: { providerId } })),
    )
})
