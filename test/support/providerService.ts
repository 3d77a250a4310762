import { LOCAL_DEVICE_ID } from '../../src/main/ipc/index.ts'
import { openProviders, type ProviderStore } from '../../src/main/providers/index.ts'
import { createMemorySecretStore } from '../../src/main/secrets/index.ts'
import { bridge } from './bridge.ts'
import { openTestBase } from './serviceBase.ts'

/** A model server on this machine. */
export { serve } from '../../src/main/providers/testProviders.fixture.ts'

declare const happyDOM: { settings: { fetch: { disableSameOriginPolicy: boolean } } }

/** Lets the page of a test talk to the real provider service, which begins without providers. */
export function startProviderService(openExternal = async (_url: string) => {}): ProviderStore {
  const base = openTestBase()
  base.onEvent(bridge.play)
  // The service asks servers as the main process does, without a page around it.
  happyDOM.settings.fetch.disableSameOriginPolicy = true
  const { store, channels } = openProviders({ ...base, secrets: createMemorySecretStore(), openExternal })
  const context = { deviceId: LOCAL_DEVICE_ID }
  const handlers = Object.entries(channels).map(([name, { handle }]) => [
    name,
    (request: unknown) => handle(request, context),
  ])
  bridge.answer(Object.fromEntries(handlers))
  return store
}
