import { createContext, useContext, useEffect } from 'react'
import { invoke, onEvent } from '../../ipc/index.ts'
import { Store, storePerKey, useStore } from '../../store/index.ts'
import { readFileMention } from './fileMention.ts'

/** The session whose files the texts below name. */
export const MentionedFilesContext = createContext<string | undefined>(undefined)

/** Where the files are that a conversation names. Null for a name that no file has. */
type MentionedFiles = ReadonlyMap<string, string | null>
const mentionedFilesOf = storePerKey(() => new Store<MentionedFiles>(new Map()))
const asked = new Map<string, Set<string>>()

/** Whether a text names a file that a person can open. Much that looks like it does not, such as "console.log". */
export function useIsFile(text: string | undefined): boolean {
  const sessionId = useContext(MentionedFilesContext)
  const name = text === undefined ? undefined : readFileMention(text).name
  const path = useStore(mentionedFilesOf(sessionId ?? ''), (files) => (name === undefined ? null : files.get(name)))
  useEffect(() => {
    if (sessionId !== undefined && name !== undefined && path === undefined) ask(sessionId, name)
  }, [sessionId, name, path])
  return name !== undefined && (sessionId === undefined || typeof path === 'string')
}

/** Answers the path of a file that the conversation names, also when nobody has asked for it yet. */
export async function locateFile(sessionId: string, name: string): Promise<string> {
  const known = mentionedFilesOf(sessionId).getState().get(name)
  if (typeof known === 'string') return known
  const [path] = await locate(sessionId, [name])
  return path ?? name
}

/** All names that are drawn together are asked for together. */
function ask(sessionId: string, name: string): void {
  const names = asked.get(sessionId) ?? new Set()
  names.add(name)
  if (asked.has(sessionId)) return
  asked.set(sessionId, names)
  setTimeout(async () => {
    asked.delete(sessionId)
    const wanted = [...names]
    const paths = await locate(sessionId, wanted)
    const files = mentionedFilesOf(sessionId)
    files.set(new Map([...files.getState(), ...wanted.map((name, index) => [name, paths[index] ?? null] as const)]))
  })
}

/** Where the session works on another machine, there are none. */
const locate = (sessionId: string, names: string[]) => invoke('fs:locate', { sessionId, names }).catch(() => [])

onEvent(({ kind, sessionId }) => {
  if (kind !== 'session-turn') return
  // The agent may have written the others meanwhile.
  const found = [...mentionedFilesOf(sessionId).getState()].filter(([, path]) => path !== null)
  mentionedFilesOf(sessionId).set(new Map(found))
})
