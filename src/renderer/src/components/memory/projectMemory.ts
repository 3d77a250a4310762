import type { MemoryListing, MemoryPlace, MemoryProposalSummary, ProjectMemoryEntry } from '@loomdesk/ipc/areas/memory'
import { invoke, onEvent } from '../../ipc/index.ts'
import { SharedReading } from '../../store/index.ts'

interface ProjectMemory {
  proposals: MemoryProposalSummary[]
  notes: ProjectMemoryEntry[]
  files: MemoryListing
}

/** What is remembered of a project. Its agents may change it with each turn. */
export function followProjectMemory(place: MemoryPlace): SharedReading<ProjectMemory> {
  return new SharedReading({
    async read() {
      const [proposals, notes, files] = await Promise.all([
        // Without a session, proposals are not shown.
        'sessionId' in place ? invoke('memory:proposals', place) : [],
        invoke('projectMemory:list', place),
        invoke('memory:list', place),
      ])
      return { proposals, notes, files }
    },
    follow: followMemory,
  })
}

/** Calls back when agents or the person may have changed what is remembered. Answers a function that ends it. */
export function followMemory(onChange: () => void): () => void {
  return onEvent((event) => {
    const isOfMemory = event.kind === 'config-changed' && event.payload.keys.some((key) => key.startsWith('memory.'))
    if (event.kind === 'session-turn' || event.kind === 'memory-proposals-changed' || isOfMemory) onChange()
  })
}

/** Tells the projects apart. */
export const keyOfPlace = (place: MemoryPlace): string => ('sessionId' in place ? place.sessionId : place.projectId)

/** All of it as one text, for people to keep. */
export async function writeMemoryText(place: MemoryPlace, { notes, files }: ProjectMemory): Promise<string> {
  const { indexFileName, entries } = files
  const names = [...(indexFileName === undefined ? [] : [indexFileName]), ...entries.map(({ fileName }) => fileName)]
  const texts = names.map(async (fileName) => {
    const { description, text } = await invoke('memory:read', { ...place, fileName })
    return [`## ${fileName}`, ...(description ? [description] : []), text].join('\n\n')
  })
  return `${[...notes.map(({ kind, text }) => `- ${kind}: ${text}`), ...(await Promise.all(texts))].join('\n\n')}\n`
}
