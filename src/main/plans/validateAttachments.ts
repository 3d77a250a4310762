/*
 * Brings the attachment paths of plan edits into one form relative to the project, and rejects the
 * whole batch when one of them fails. Each path passes checks of its text first, then of the disk:
 * with links resolved, the file must lie inside the real project folder and must not be a
 * directory. The answer holds the normalized path, not the resolved one.
 */
import { realpath, stat } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import { isPathInside, formatError } from '@loomdesk/engine-shared'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import type { PlanEdit } from '@loomdesk/ipc/areas/plan'
import {
  attachmentPathProblem,
  type AttachmentPathProblem,
  normalizeAttachmentPath,
} from '../../shared/plans/attachmentPath.ts'

/** Finds every attached file in the project, and names each one once and in one form. One that is not there fails them all. */
export function validateAttachmentOps(folder: string, edits: readonly PlanEdit[]): Promise<PlanEdit[]> {
  return Promise.all(
    edits.map(async (edit) => {
      // Without the field the same edit object goes back. An empty list is truthy, so it stays an
      // empty list in a copy.
      if (!edit.attachments) return edit
      const paths = await Promise.all(edit.attachments.map((path) => validateAttachmentPath(folder, edit.id, path)))
      // Duplicates show only after normalizing: `docs/./a.png` and `docs/a.png` become one entry,
      // at the place of the first.
      return { ...edit, attachments: [...new Set(paths)] }
    }),
  )
}

async function validateAttachmentPath(folder: string, itemId: string, typed: string): Promise<string> {
  const refuse = (reason: string, cause?: unknown) =>
    new Error(`plan attachments: item "${itemId}" — ${reason}`, { cause })
  const problem = attachmentPathProblem(typed)
  if (problem) throw refuse(describeProblem(typed, problem))
  if (!isAbsolute(folder)) throw refuse(`project path "${folder}" is not absolute`)

  const path = normalizeAttachmentPath(typed)
  // `realpath` fails for a path that does not exist, so it is the check for existence, too.
  const realFile = await realpath(join(folder, path)).catch((error: unknown) => {
    throw hasErrorCode(error, 'ENOENT')
      ? refuse(`attachment "${path}" does not exist in the project`, error)
      : refuse(`attachment "${path}" cannot be read: ${formatError(error)}`, error)
  })
  // The project itself may be reached by a link. A link inside of it may lead out.
  if (!isPathInside(await realpath(folder), realFile)) {
    throw refuse(`attachment "${path}" resolves to "${realFile}", outside the project`)
  }
  if ((await stat(realFile)).isDirectory()) throw refuse(`attachment "${path}" is a directory, not a file`)
  return path
}

function describeProblem(path: string, problem: AttachmentPathProblem): string {
  if (problem === 'empty') return 'attachment path is empty'
  const reasons = {
    absolute: 'is an absolute path; plan attachments are paths relative to the project',
    backslash: String.raw`uses "\"; plan attachments use "/" separators`,
    outside: 'points outside the project',
  }
  return `attachment "${path}" ${reasons[problem]}`
}
