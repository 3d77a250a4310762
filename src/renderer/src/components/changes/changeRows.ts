import type { LineComment } from '@loomdesk/ipc/areas/comment'
import type { ChangedFile } from '@loomdesk/ipc/areas/git'
import type { DiffLine } from '../chat/chatEvent.ts'
import type { Changes } from './changesOf.ts'
import type { CodePart } from './codePart.ts'

export type ChangeRow = FileRow | LineRow | LostCommentRow

export interface FileRow {
  kind: 'file'
  key: string
  file: ChangedFile
  /** Absent where there are no lines to show. */
  isOpen?: boolean
  /** The lines of the file were not read, since they are very many. */
  isLarge: boolean
}

export interface LineRow {
  kind: 'line'
  key: string
  parentKey: string
  file: string
  line: DiffLine
  code: CodePart
  /** Unchanged lines are left out before it. */
  isAfterGap: boolean
}

/** A comment that waits for the next message, and whose line is no longer among the changes. */
interface LostCommentRow {
  kind: 'comment'
  key: string
  comment: LineComment
}

/** All that the page shows, from top to bottom. */
export function listChangeRows(
  { files, diffs, isBeginning }: Changes,
  folded: ReadonlySet<string>,
  waiting: readonly LineComment[],
): ChangeRow[] {
  const rows: ChangeRow[] = []
  const lines = new Map<string, string>()
  for (const file of files) {
    const diff = diffs.get(file.path)
    const isLarge = !diff && !isBeginning && file.added + file.removed > 0
    const isOpen = !isLarge && !folded.has(file.path)
    const hasLines = isLarge || (diff !== undefined && diff.lines.length > 0)
    const parentKey = `file:${file.path}`
    rows.push({ kind: 'file', key: parentKey, file, isLarge, ...(hasLines && { isOpen }) })
    if (!diff) continue
    let part = -1
    diff.lines.forEach((line, index) => {
      const key = lineKey(file.path, line)
      if (waiting.length > 0) lines.set(key, line.text)
      const isPartStart = diff.parts[part + 1]?.start === index
      if (isPartStart) part++
      if (!isOpen) return
      const isAfterGap = isPartStart && index > 0 && diff.hunks.includes(index)
      rows.push({ kind: 'line', key, parentKey, file: file.path, line, code: diff.parts[part]!.code, isAfterGap })
    })
  }
  const lost = waiting.flatMap((comment): LostCommentRow[] =>
    isBeginning || isAbout(comment, lines.get(commentKey(comment)))
      ? []
      : [{ kind: 'comment', key: `comment:${comment.artifactId}`, comment }],
  )
  return [...lost, ...rows]
}

function lineKey(path: string, { type, oldLine, newLine }: DiffLine): string {
  return type === 'del' ? `-${oldLine}:${path}` : `+${newLine}:${path}`
}

/** The agent may have put another line in the place of the one that a person has spoken about. */
export function isAbout({ code }: LineComment, text: string | undefined): boolean {
  return text !== undefined && (code === undefined || text.startsWith(code))
}

export function commentKey({ file, line, isRemoved }: LineComment): string {
  return `${isRemoved ? '-' : '+'}${line}:${file}`
}
