import { formatError } from '@loomdesk/engine-shared/browser'
import type { ModelExistence } from '@loomdesk/ipc/areas/ollama'
import { useEffect, useState } from 'react'
import { invoke } from '../../ipc/index.ts'

/** So long nothing has to change before a registry is asked. */
const DEBOUNCE_MS = 500

export type NameCheckState =
  | { kind: 'idle' | 'checking' }
  | ({ kind: 'known' } & ModelExistence)
  /** The registry could not be asked, which says nothing about the name. */
  | { kind: 'unavailable'; message: string }

/** Looks up whether a source has the model that somebody types. */
export function useModelExists(sourceId: string | undefined, model: string): NameCheckState {
  const name = model.trim()
  // With a space in it, it is words to search.
  const isName = sourceId !== undefined && name !== '' && !/\s/.test(name)
  const key = isName ? `${sourceId} ${name}` : ''
  const [answer, setAnswer] = useState<{ key: string; state: NameCheckState }>()
  useEffect(() => {
    if (!isName) return undefined
    let isCurrent = true
    const take = (state: NameCheckState) => isCurrent && setAnswer({ key, state })
    const timer = setTimeout(
      () =>
        void invoke('ollama:exists', { sourceId, model: name }).then(
          (found) => take({ kind: 'known', ...found }),
          (error: unknown) => take({ kind: 'unavailable', message: formatError(error) }),
        ),
      DEBOUNCE_MS,
    )
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [isName, key, sourceId, name])
  if (!isName) return { kind: 'idle' }
  return answer?.key === key ? answer.state : { kind: 'checking' }
}
