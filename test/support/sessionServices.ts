import { openApprovals } from '../../src/main/approvals/index.ts'
import { Confirmations } from '../../src/main/confirmations/index.ts'
import { openFolders } from '../../src/main/folders/index.ts'
import { openProviders } from '../../src/main/providers/index.ts'
import { createMemorySecretStore } from '../../src/main/secrets/index.ts'
import type { ServiceBase } from '../../src/main/service/index.ts'
import { openSessions } from '../../src/main/sessions/index.ts'

/** The model of a pretend provider, as a new session names it. */
export const MODEL = { providerId: 'a', modelId: 'pretend-large' }

/** The settings of somebody who has that provider. Each turn costs something, which changes its session once more. */
export function describeProvider(baseUrl: string) {
  const { providerId: id, modelId } = MODEL
  const modelPricing = { [modelId]: { pricing: { input: 1, output: 1 } } }
  return { providers: [{ id, type: 'openai-compatible', name: 'A', baseUrl, models: [modelId], modelPricing }] }
}

/** The sessions, and the services without which there are none. Their engine still has to be started. */
export function openSessionServices(base: ServiceBase) {
  const providers = openProviders({ ...base, secrets: createMemorySecretStore() })
  const approvals = openApprovals({
    ...base,
    confirmations: new Confirmations(base),
    sessions: {
      getSession: (id) => sessions.manager.store.rawRecord(id),
      setPendingApproval: (id, pending) => sessions.manager.changes.setPendingApproval(id, pending),
    },
  })
  const { store } = openFolders({ ...base, listSessionFolders: () => [] })
  const sessions = openSessions({ ...base, providers: providers.store, approvals: approvals.gate, folders: store })
  return { folders: store, providers, approvals, sessions }
}
