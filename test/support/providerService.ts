import { LOCAL_DEVICE_ID } from '../../src/main/ipc/index.ts'
import { buildProviderHandlers, ModelRefresher, ProviderStore } from '../../src/main/providers/index.ts'
import { createMemorySecretStore } from '../../src/main/secrets/index.ts'
import { bridge } from './bridge.ts'
import { openTestBase } from './serviceBase.ts'

/** A model server on this machine. */
export { serve } from '../../src/main/providers/testProviders.fixture.ts'

declare const happyDOM: { settings: { fetch: { disableSameOriginPolicy: boolean } } }

/** Lets the page of a test talk to the real provider service, which begins without providers. */
export function startProviderService(): ProviderStore {
  const { config } = openTestBase()
  // The service asks servers as the main process does, without a page around it.
  happyDOM.settings.fetch.disableSameOriginPolicy = true
  const providers = new ProviderStore({ config, secrets: createMemorySecretStore() })
  const refresher = new ModelRefresher({ providers, broadcast: bridge.play, log: { warn() {} } })
  const channels = Object.entries(buildProviderHandlers({ providers, refresher }))
  const context = { deviceId: LOCAL_DEVICE_ID }
  bridge.answer(
    Object.fromEntries(channels.map(([name, { handle }]) => [name, (request: unknown) => handle(request, context)])),
  )
  return providers
}
