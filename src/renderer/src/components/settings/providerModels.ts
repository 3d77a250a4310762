import { formatError } from '@loomdesk/engine-shared/browser'
import type { ChannelRequest } from '@loomdesk/ipc'
import type { ProviderModelCache } from '@loomdesk/ipc/areas/provider'
import { invoke, onEvent } from '../../ipc/index.ts'
import { SharedReading, Store } from '../../store/index.ts'
import { reloadModelOptions } from '../providers/index.ts'

type ModelChannel =
  | 'provider:setModelAlias'
  | 'provider:setModelContext'
  | 'provider:setModelThinking'
  | 'provider:setModelPricing'
  | 'provider:setModelVision'
  | 'provider:setModelMaxSubagents'

interface ProviderModelsState {
  /** Undefined until it has been read. */
  cache?: ProviderModelCache
  /** The models that the person has hidden, also while that is still being saved. */
  hidden: ReadonlySet<string>
  /** Why the last reading or change failed. */
  error: string | null
}

/** What is known of a provider's models, and how a person corrects it. Each change is stored at once. */
export class ProviderModels {
  readonly providerId: string
  readonly #reading: SharedReading<ProviderModelCache>
  readonly #state = new Store<ProviderModelsState>({ hidden: new Set(), error: null }, () =>
    this.#reading.subscribe(this.#update),
  )
  readonly getState = this.#state.getState
  readonly subscribe = this.#state.subscribe
  #wantedHidden: readonly string[] | undefined
  #failure: string | null = null

  constructor(id: string) {
    this.providerId = id
    this.#reading = new SharedReading({
      read: () => invoke('provider:cachedModels', { id }),
      follow: (onChange) =>
        onEvent(({ kind, payload }) => {
          if (kind === 'provider-models-updated' && payload.providerId === id) onChange()
        }),
    })
  }

  async setHidden(modelId: string, isHidden: boolean): Promise<void> {
    const others = [...this.getState().hidden].filter((other) => other !== modelId)
    const hidden = isHidden ? [...others, modelId] : others
    this.#wantedHidden = hidden
    await this.#store(() => invoke('provider:setHiddenModels', { id: this.providerId, hidden }))
    // A later change is on its way and stays on screen.
    if (this.#wantedHidden === hidden) this.#wantedHidden = undefined
    this.#update()
  }

  /** Stores one thing that the person says about a model, and answers whether that worked. */
  change<Channel extends ModelChannel>(
    channel: Channel,
    modelId: string,
    value: Omit<ChannelRequest<Channel>, 'id' | 'modelId'>,
  ): Promise<boolean> {
    return this.#store(() =>
      invoke<ModelChannel>(channel, { id: this.providerId, modelId, ...value } as ChannelRequest<Channel>),
    )
  }

  /** The models that it brings are announced by an event. */
  async refresh(): Promise<void> {
    await this.#run(() => invoke('provider:refreshModels', { id: this.providerId }))
  }

  #store(change: () => Promise<ProviderModelCache>): Promise<boolean> {
    return this.#run(async () => {
      this.#reading.publish(await change())
      void reloadModelOptions()
    })
  }

  async #run(work: () => Promise<unknown>): Promise<boolean> {
    this.#failure = null
    this.#update()
    try {
      await work()
      return true
    } catch (error) {
      this.#failure = formatError(error)
      this.#update()
      return false
    }
  }

  readonly #update = (): void => {
    const { value: cache, error } = this.#reading.getState()
    const hidden = new Set(this.#wantedHidden ?? cache?.hidden)
    this.#state.set({ cache, hidden, error: this.#failure ?? error })
  }
}
