import type { ChangedFile, ChangedLines } from '@loomdesk/ipc/areas/git'
import { invoke, Refusal } from '../../ipc/index.ts'
import { SharedReading, storePerKey } from '../../store/index.ts'
import { followFolder } from '../sessions/followFolder.ts'
import { createCodePart, type CodePart } from './codePart.ts'
import { nextPicture } from './nextPicture.ts'
import { parseUnifiedDiff, type DiffFile } from './parseUnifiedDiff.ts'

export interface Changes {
  /** Without one, nobody knows what has changed. */
  hasRepository: boolean
  files: readonly ChangedFile[]
  /** The changed lines by the path of their file. Very many lines are read only when the person asks for them. */
  diffs: ReadonlyMap<string, FileDiff>
  /** More lines follow at once. */
  isBeginning?: true
}

interface FileDiff extends DiffFile {
  parts: readonly { start: number; code: CodePart }[]
}

/** The page shows so many changed lines before the person asks for more. */
const MAX_LINES = 60_000

/** The most lines that are coloured at once. Parts of files rarely have more, and colouring more would hold the page up. */
const MAX_PART_LINES = 1000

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
  const { value } = changesOf(sessionId).getState()
  const known = value?.isBeginning ? undefined : value?.diffs
  const answer = await invoke('git:changedLines', { sessionId, ...(!known && { beginning: true }) }).catch(
    (error: unknown) => {
      if (error instanceof Refusal && error.code === 'git.noRepository') return undefined
      throw error
    },
  )
  if (!answer) return { hasRepository: false, files: [], diffs: new Map() }
  if (!answer.isBeginning) return complete(sessionId, answer, known)
  const { files, diff = '' } = answer
  const shown = new Set(chooseShown(files))
  const diffs = readLines(diff).filter(([path]) => files.some((file) => file.path === path && shown.has(file)))
  showFirst({ hasRepository: true, files, diffs: new Map(diffs), isBeginning: true })
  // Lets the page draw first: the remaining lines block it for a moment.
  await nextPicture()
  return complete(sessionId, await invoke('git:changedLines', { sessionId }))
}

async function complete(
  sessionId: string,
  { files, diff }: ChangedLines,
  known?: ReadonlyMap<string, FileDiff>,
): Promise<Changes> {
  if (diff !== undefined) return { hasRepository: true, files, diffs: new Map(readLines(diff)) }
  const shown = chooseShown(files, known)
  const diffs = shown.length === 0 ? [] : await readDiffs(sessionId, shown)
  return { hasRepository: true, files, diffs: new Map(diffs) }
}

/** The files whose lines are shown: the first ones up to `MAX_LINES`, and those that the person has asked for. */
function chooseShown(files: readonly ChangedFile[], known?: ReadonlyMap<string, FileDiff>): ChangedFile[] {
  let lines = 0
  return files.filter(({ path, added, removed }) => {
    const isShown = known?.has(path) || lines + added + removed <= MAX_LINES
    if (isShown) lines += added + removed
    return isShown
  })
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
