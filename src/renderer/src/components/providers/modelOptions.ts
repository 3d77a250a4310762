import type { ModelOption } from '@loomdesk/ipc/areas/provider'
import { invoke, onEvent } from '../../ipc/index.ts'
import { SharedReading, useStore } from '../../store/index.ts'

const reading = new SharedReading<readonly ModelOption[]>({
  read: () => invoke('provider:allModelOptions'),
  follow: followModels,
})

const none: readonly ModelOption[] = []

/** All models that a session can use. Hidden ones are marked. */
export function useModelOptions() {
  const { value, error } = useStore(reading)
  return {
    options: value ?? none,
    loading: value === undefined && error === null,
    error,
    /** Whether a chosen model has lost its provider. False while nobody knows. */
    isGone: ({ providerId }: { providerId?: string }) =>
      providerId !== undefined && value !== undefined && value.every((option) => option.providerId !== providerId),
  }
}

/** For whoever has changed providers or their models: only newly read models are announced by an event. */
export const reloadModelOptions = reading.reload

/** Calls back when providers were changed or their models were read, wherever. Answers a function that ends it. */
export function followModels(onChange: () => void): () => void {
  return onEvent(({ kind, payload }) => {
    if (kind === 'provider-models-updated' || (kind === 'config-changed' && payload.keys.includes('providers')))
      onChange()
  })
}
