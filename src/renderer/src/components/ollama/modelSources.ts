import type { ModelSource, OllamaCatalogEntry } from '@loomdesk/ipc/areas/ollama'
import { useState } from 'react'
import { invoke } from '../../ipc/index.ts'
import { readStorage, SharedReading, useStore, writeStorage } from '../../store/index.ts'

const LAST_SOURCE_KEY = 'loomdesk.ollama.lastSourceId'

export const modelSources = new SharedReading<readonly ModelSource[]>({ read: () => invoke('ollama:sources') })

/** The models that the person keeps at hand. Agents never change them. */
export const modelCatalog = new SharedReading<readonly OllamaCatalogEntry[]>({ read: () => invoke('ollama:catalog') })

/** Where the person looks for models: where they did the last time, unless that is gone. */
export function useChosenSource() {
  const { value = [], error } = useStore(modelSources)
  const [chosenId, setChosenId] = useState(() => readStorage(LAST_SOURCE_KEY))
  const sources = value.filter(({ hidden }) => !hidden)
  return {
    sources,
    error,
    source: sources.find(({ id }) => id === chosenId) ?? sources[0],
    choose(id: string | null) {
      writeStorage(LAST_SOURCE_KEY, id)
      setChosenId(id)
    },
  }
}
