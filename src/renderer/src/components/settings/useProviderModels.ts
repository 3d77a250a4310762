/*
 * Keeps one provider's cached models in view and sends the person's corrections to the main
 * process. A SharedReading fetches the cache, and update events for the same provider reach its
 * change callback. Corrections pass through `store`, which publishes the answered cache and then
 * reloads the model options, while `run` turns a rejection into `failure` and a false answer.
 */
import { formatError } from '@loomdesk/engine-shared/browser'
import type { ProviderModelCache } from '@loomdesk/ipc'
import { useState, useSyncExternalStore } from 'react'
import { invoke, onEvent } from '../../ipc/index.ts'
import { reloadModelOptions } from '../../store/index.ts'
import { SharedReading } from '../../store/sharedReading.ts'

/** What is known of a provider's models, and how a person corrects it. Each change is stored at once. */
export function useProviderModels(id: string) {
  // Made once per mount and bound to that first `id`. Its `subscribe` must stay the same function
  // between renders, or React would subscribe anew each time.
  const [reading] = useState(
    () =>
      new SharedReading({
        read: () => invoke('provider:cachedModels', { id }),
        follow: (onChange) =>
          onEvent(({ kind, payload }) => {
            if (kind === 'provider-models-updated' && payload.providerId === id) onChange()
          }),
      }),
  )
  const { value, error } = useSyncExternalStore(reading.subscribe, reading.getState)
  // What the person wants while it is on its way.
  const [wantedHidden, setWantedHidden] = useState<readonly string[]>()
  const [failure, setFailure] = useState<string | null>(null)

  /** Answers whether it was done. */
  const run = async (work: () => Promise<void>): Promise<boolean> => {
    setFailure(null)
    try {
      await work()
      return true
    } catch (error) {
      setFailure(formatError(error))
      return false
    }
  }
  const store = (answer: Promise<ProviderModelCache>) =>
    run(async () => {
      reading.publish(await answer)
      await reloadModelOptions()
    })
  const hidden = wantedHidden ?? value?.hidden ?? []
  return {
    cache: value,
    hidden,
    error: failure ?? error,
    async setHidden(modelId: string, isHidden: boolean) {
      const next = isHidden ? [...hidden, modelId] : hidden.filter((other) => other !== modelId)
      setWantedHidden(next)
      await store(invoke('provider:setHiddenModels', { id, hidden: next }))
      // Clears only its own wish: if a second toggle came meanwhile, `current` is that newer list
      // and stays. After a failure this runs too, since `run` answers false instead of rejecting,
      // and `hidden` falls back to the stored list.
      setWantedHidden((current) => (current === next ? undefined : current))
    },
    setAlias: (modelId: string, alias: string) => store(invoke('provider:setModelAlias', { id, modelId, alias })),
    setContext: (modelId: string, contextWindow: number | null) =>
      store(invoke('provider:setModelContext', { id, modelId, contextWindow })),
    refresh: () =>
      run(async () => {
        await invoke('provider:refreshModels', { id })
      }),
  }
}
