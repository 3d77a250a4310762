import type { PullProgress, UploadProgress } from '@loomdesk/ipc/areas/ollama'
import { onEvent } from '../../ipc/index.ts'
import { Store } from '../../store/index.ts'

type Transfer = PullProgress | UploadProgress

/** A download or an upload that goes on no longer. */
export function isEnded({ phase }: Transfer): boolean {
  return phase === 'done' || phase === 'error' || phase === 'cancelled'
}

export function sameTransfer(a: Transfer, b: Transfer): boolean {
  return a.providerId === b.providerId && a.model === b.model
}

/** Downloads that have failed, also while the person was elsewhere, until they have read of them or try again. */
export const failedPulls = new Store<readonly PullProgress[]>([])

export function forgetFailedPull(pull: PullProgress): void {
  failedPulls.set(failedPulls.getState().filter((other) => !sameTransfer(other, pull)))
}

onEvent(({ kind, payload }) => {
  if (kind !== 'ollama-pull') return
  if (failedPulls.getState().some((other) => sameTransfer(other, payload))) forgetFailedPull(payload)
  if (payload.phase === 'error') failedPulls.set([...failedPulls.getState(), payload])
})
