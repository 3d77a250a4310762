import type { ModelExistence } from '@loomdesk/ipc/areas/ollama'
import { invoke } from '../../ipc/index.ts'
import { useDelayedAnswer } from './useDelayedAnswer.ts'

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
  const key = isName ? `${sourceId} ${name}` : undefined
  const answer = useDelayedAnswer(key, () => invoke('ollama:exists', { sourceId: sourceId!, model: name }))
  if (!isName) return { kind: 'idle' }
  if (!answer || answer.key !== key) return { kind: 'checking' }
  return answer.error === undefined
    ? { kind: 'known', ...answer.value }
    : { kind: 'unavailable', message: answer.error }
}
