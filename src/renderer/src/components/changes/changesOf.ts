import type { ChangedFile } from '@loomdesk/ipc/areas/git'
import { invoke, Refusal } from '../../ipc/index.ts'
import { SharedReading, storePerKey } from '../../store/index.ts'
import { createCodePart, type CodePart } from './codePart.ts'
import { followFolder } from './followFolder.ts'
import { nextPicture } from './nextPicture.ts'
import { parseUnifiedDiff, type DiffFile } from './parseUnifiedDiff.ts'

export interface Changes {
  /** Without one, nobody knows what has changed. */
  hasRepository: boolean
  files: readonly ChangedFile[]
  /** By the path of the file. Those of very many lines come when they are asked for. */
  diffs: ReadonlyMap<string, FileDiff>
  /** More lines follow at once. */
  isBeginning?: true
}

interface FileDiff extends DiffFile {
  parts: readonly { start: number; code: CodePart }[]
}

/** Of very long changes, the page shows so many unasked. */
const MAX_LINES = 60_000

/** As many lines are coloured together. A part of a file rarely has more, and to colour more would hold the page up. */
const MAX_PART_LINES = 1000

/** Enough for the first picture. Whoever opens very long changes reads these while the page takes in the rest. */
const FIRST_CHARACTERS = 50_000

/** Many lines take much memory. So many sessions show theirs at once when the person comes back. */
const KEPT_SESSIONS = 5

/** What has changed in the session's folder since the last commit. */
export const changesOf = storePerKey(
  (sessionId): SharedReading<Changes> =>
    new SharedReading({
      read: (showFirst) => read(sessionId, showFirst),
      follow: (onChange) => followFolder(sessionId, onChange),
    }),
  KEPT_SESSIONS,
)

/** Adds the lines of a file that has too many to be shown unasked. */
export async function showLines(sessionId: string, file: ChangedFile): Promise<void> {
  const diffs = await readDiffs(sessionId, [file])
  const { value } = changesOf(sessionId).getState()
  if (value) changesOf(sessionId).publish({ ...value, diffs: new Map([...value.diffs, ...diffs]) })
}

async function read(sessionId: string, showFirst: (beginning: Changes) => void): Promise<Changes> {
  const answer = await invoke('git:changedLines', { sessionId }).catch((error: unknown) => {
    if (error instanceof Refusal && error.code === 'git.noRepository') return undefined
    throw error
  })
  if (!answer) return { hasRepository: false, files: [], diffs: new Map() }
  const { files, diff } = answer
  const known = changesOf(sessionId).getState().value?.diffs
  if (diff !== undefined) {
    if (!known && diff.length > FIRST_CHARACTERS) {
      const beginning = diff.slice(0, diff.lastIndexOf('\n', FIRST_CHARACTERS))
      showFirst({ hasRepository: true, files, diffs: new Map(readLines(beginning)), isBeginning: true })
      // The list measures itself in one picture, and has its rows in the next.
      await nextPicture()
      await nextPicture()
    }
    return { hasRepository: true, files, diffs: new Map(readLines(diff)) }
  }
  let lines = 0
  const shown = files.filter(({ path, added, removed }) => {
    const isShown = known?.has(path) || lines + added + removed <= MAX_LINES
    if (isShown) lines += added + removed
    return isShown
  })
  const diffs = shown.length === 0 ? [] : await readDiffs(sessionId, shown)
  return { hasRepository: true, files, diffs: new Map(diffs) }
}

async function readDiffs(sessionId: string, files: readonly ChangedFile[]): Promise<[string, FileDiff][]> {
  const names = files.map(({ path, previousPath }) => ({ path, ...(previousPath !== undefined && { previousPath }) }))
  return readLines(await invoke('git:diff', { sessionId, files: names }))
}

function readLines(text: string): [string, FileDiff][] {
  return parseUnifiedDiff(text).map((diff) => [diff.file, { ...diff, parts: divide(diff) }])
}

function divide({ file, lines, hunks }: DiffFile): FileDiff['parts'] {
  return hunks.flatMap((from, index) => {
    const to = hunks[index + 1] ?? lines.length
    return Array.from({ length: Math.ceil((to - from) / MAX_PART_LINES) }, (_, part) => {
      const start = from + part * MAX_PART_LINES
      return { start, code: createCodePart(file, lines.slice(start, Math.min(start + MAX_PART_LINES, to))) }
    })
  })
}
