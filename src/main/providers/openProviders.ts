import { join } from 'node:path'
import { localizedError } from '@loomdesk/ipc'
import {
  auxiliaryAgent,
  lastModel,
  modelCatalogUrl,
  olderAuxiliaryAgent,
  primaryAgent,
  visionAuxiliaryAgent,
} from '@loomdesk/ipc/areas/provider'
import type { ApprovalGate } from '../approvals/index.ts'
import type { SecretStore } from '../secrets/index.ts'
import type { ServiceBase } from '../service/index.ts'
import { describeCount, type DoctorProbe } from '../system/index.ts'
import { askOnce, type Question } from './askOnce.ts'
import { readAuxiliaryModel } from './auxiliaryModel.ts'
import { CatalogLoader } from './catalogLoader.ts'
import { ModelRefresher } from './modelRefresher.ts'
import { ProviderChanges } from './providerChanges.ts'
import { buildProviderHandlers } from './providerHandlers.ts'
import { ProviderSignIn } from './providerSignIn.ts'
import { type ModelChoice, ProviderStore } from './providerStore.ts'
import { createProviderTools } from './providerTools.ts'

interface Needs extends ServiceBase {
  /** Keeps the keys. */
  secrets: SecretStore
  /** Shows a web address in the person's own browser. */
  openExternal(url: string): Promise<void>
  /** The person has left models out of the pickers. */
  onModelsHidden?(): Promise<void>
  /** Has the person confirm what an agent changes. */
  approve?: ApprovalGate['approve']
}

/** Opens the providers of models that the person has configured. */
export function openProviders({ secrets, openExternal, onModelsHidden, approve, ...base }: Needs) {
  const store = new ProviderStore({ ...base, secrets })
  const refresher = new ModelRefresher({ ...base, providers: store })
  const catalog = new CatalogLoader({ ...base, providers: store, refresher })
  const signIn = new ProviderSignIn({
    ...base,
    providers: store,
    openExternal,
    onSignedIn: (id) => refresher.refreshSavedProvider(id),
  })
  const changes = new ProviderChanges({ ...base, providers: store, refresher, catalog, signIn })
  const stopping = new AbortController()
  const sessionModule = {
    tools: () => (approve ? createProviderTools({ providers: store, refresher, changes, approvals: { approve } }) : []),
  }
  const probe: DoctorProbe = {
    id: 'providers',
    look() {
      const count = store.listProviders().length
      if (count === 0) throw localizedError('0 configured', 'doctor.noneConfigured')
      return { state: 'ok', detail: describeCount(count) }
    },
    cure: 'openProviderSettings',
  }
  /** Who answers in the place of a session's own model. */
  const findHelper = (chosen?: ModelChoice | null): ModelChoice | undefined =>
    store.findChosen(chosen) ?? store.findChosen(readAuxiliaryModel(base.config))
  return {
    store,
    refresher,
    findHelper,
    askOnce: (question: Question) => askOnce(store, question),
    /**
     * Asks a question that concerns one session. The model chosen for such work answers, else the session's own, which
     * the question names.
     */
    askHelper: (question: Question, chosen?: ModelChoice | null) =>
      askOnce(store, { ...question, ...findHelper(chosen) }),
    settings: [lastModel, primaryAgent, auxiliaryAgent, olderAuxiliaryAgent, visionAuxiliaryAgent, modelCatalogUrl],
    channels: buildProviderHandlers({ ...base, providers: store, refresher, changes, signIn, onModelsHidden }),
    sessionModule,
    probes: [probe],
    // Other programs of the engine keep the person's keys and sign-ins there.
    guards: () => [{ path: join(base.homeDir, 'data', 'settings'), isSecret: true }],
    start() {
      catalog.start()
      void refresher.refreshAllProviders(stopping.signal)
    },
    async dispose() {
      catalog.dispose()
      signIn.dispose()
      stopping.abort()
      await store.subscriptions.settle()
    },
  }
}
