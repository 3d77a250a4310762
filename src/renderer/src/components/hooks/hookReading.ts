import type { HookSource } from '@loomdesk/ipc/areas/hook'
import type { ComposerPlace } from '../../contributions/index.ts'
import { invoke, onEvent } from '../../ipc/index.ts'
import { joinStops, onReturn, SharedReading } from '../../store/index.ts'

export function readHooks(place: ComposerPlace): SharedReading<HookSource[]> {
  return new SharedReading({ read: () => invoke('hook:list', place), follow: followFiles })
}

/** Calls back when the files of hooks may have changed: in other programs, or when an agent pulls. */
function followFiles(onChange: () => void): () => void {
  return joinStops([
    onReturn(onChange),
    onEvent(({ kind }) => {
      if (kind === 'session-turn' || kind === 'confirmation-changed') onChange()
    }),
  ])
}
