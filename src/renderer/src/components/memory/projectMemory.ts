import type { MemoryListing, MemoryProposalSummary, ProjectMemoryEntry } from '@loomdesk/ipc/areas/memory'
import { invoke, onEvent } from '../../ipc/index.ts'
import { SharedReading } from '../../store/index.ts'

interface ProjectMemory {
  proposals: MemoryProposalSummary[]
  notes: ProjectMemoryEntry[]
  files: MemoryListing
}

/** What is remembered of a session's project. Its agents may change it with each turn. */
export function followProjectMemory(sessionId: string): SharedReading<ProjectMemory> {
  return new SharedReading({
    async read() {
      const [proposals, notes, files] = await Promise.all([
        invoke('memory:proposals', { sessionId }),
        invoke('projectMemory:list', { sessionId }),
        invoke('memory:list', { sessionId }),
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

/** All of it as one text, for people to keep. */
export async function writeMemoryText(sessionId: string, { notes, files }: ProjectMemory): Promise<string> {
  const texts = files.entries.map(async ({ fileName }) => {
    const { description, text } = await invoke('memory:read', { sessionId, fileName })
    return [`## ${fileName}`, ...(description ? [description] : []), text].join('\n\n')
  })
  return `${[...notes.map(({ kind, text }) => `- ${kind}: ${text}`), ...(await Promise.all(texts))].join('\n\n')}\n`
}
