import type { EventEnvelope } from '@loomdesk/ipc'
import type { OllamaModel, OllamaStatus, PullProgress, UploadProgress } from '@loomdesk/ipc/areas/ollama'
import { invoke, onEvent } from '../../ipc/index.ts'
import { joinStops, onReturn, SharedReading, storePerKey, useStore } from '../../store/index.ts'
import { isEnded, sameTransfer } from './transfers.ts'

const statusOf = storePerKey(
  (providerId) =>
    new SharedReading<OllamaStatus>({
      read: () => invoke('ollama:status', { providerId }),
      follow: (onChange) => followModels(providerId, onChange),
    }),
)

/** The installed models of a server. */
const modelsOf = storePerKey(
  (providerId) =>
    new SharedReading<readonly OllamaModel[]>({
      read: () => invoke('ollama:list', { providerId }),
      follow: (onChange) => followModels(providerId, onChange),
    }),
)

/** Other programs use a server as well, so whoever comes back sees its present state. */
function followModels(providerId: string, onChange: () => void): () => void {
  return joinStops([
    onReturn(onChange),
    onEvent(({ kind, payload }) => {
      const isOther = kind === 'ollama-models-changed' || (kind === 'ollama-pull' && payload.phase === 'done')
      if (isOther && payload.providerId === providerId) onChange()
    }),
  ])
}

const refresh = (providerId: string) => Promise.all([statusOf(providerId).reload(), modelsOf(providerId).reload()])

/** The downloads of all servers. */
const pulls = new SharedReading<readonly PullProgress[]>({
  read: () => invoke('ollama:pulls'),
  follow: () =>
    onEvent((event: EventEnvelope) => {
      if (event.kind !== 'ollama-pull') return
      const progress = event.payload
      const known = pulls.getState().value ?? []
      // The server is reachable again, so its status is reloaded.
      const hasWaited = known.some((other) => other.isWaiting && sameTransfer(other, progress))
      if (hasWaited && !progress.isWaiting) void refresh(progress.providerId)
      pulls.publish(
        isEnded(progress) ? known.filter((other) => !sameTransfer(other, progress)) : replace(known, progress),
      )
    }),
})

/** The uploads to all servers. Those that have ended stay until nobody looks at them any more. */
const uploads = new SharedReading<readonly UploadProgress[]>({
  read: () => invoke('ollama:uploads'),
  follow: () =>
    onEvent((event: EventEnvelope) => {
      if (event.kind === 'ollama-upload') uploads.publish(replace(uploads.getState().value ?? [], event.payload))
    }),
})

/** Puts the progress of a transfer in the place of its last one, so that rows keep their order. */
function replace<Progress extends PullProgress | UploadProgress>(
  known: readonly Progress[],
  progress: Progress,
): readonly Progress[] {
  const index = known.findIndex((other) => sameTransfer(other, progress))
  return index === -1 ? [...known, progress] : known.with(index, progress)
}

/** How a server is, and what it downloads. Without a `status` the server does not answer, and `error` says why. */
export function useOllamaStatus(providerId: string) {
  const { value, error } = useStore(statusOf(providerId))
  const { value: all = [] } = useStore(pulls)
  return {
    status: error === null ? value : undefined,
    error,
    loading: value === undefined && error === null,
    pulls: all.filter((pull) => pull.providerId === providerId),
    refresh: () => refresh(providerId),
  }
}

export function useOllamaModels(providerId: string) {
  const { value, error } = useStore(modelsOf(providerId))
  return { models: value, error, reload: modelsOf(providerId).reload }
}

export function useOllamaUploads(providerId: string): readonly UploadProgress[] {
  const { value = [] } = useStore(uploads)
  return value.filter((upload) => upload.providerId === providerId)
}
