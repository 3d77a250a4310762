/*
 * Turns the text of a patch into changes on disk and a report. The files to update are loaded
 * first, the patch is parsed against their text, and the resulting changes are applied together,
 * before the host is told of them. Nothing is awaited from the first reading to the last writing.
 */
import { formatError, type AgentToolContext } from '@loomdesk/engine-shared'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import { announceChanges } from '../announceChanges.ts'
import { resolveConfinedPath, type ConfinementOptions, type FileWriteOptions } from '../confinePath.ts'
import { readTextFile, type TextFile } from '../textFile.ts'
import { applyChanges, patchToChanges } from './applyChanges.ts'
import { formatSkippedHunkFailure, listUpdatedFiles, normalizePatchInput, parsePatch } from './parsePatch.ts'
import { PatchError } from './patchError.ts'

export type ApplyPatchExecutor = (input: { input: string }, cwd: string, context: AgentToolContext) => Promise<string>

/** Applies a patch over several files, whole or not at all. */
export function createApplyPatchExecutor(options: FileWriteOptions = {}): ApplyPatchExecutor {
  const { encoding = 'utf-8', restrictToCwd = true, onFilesChanged, ...access } = options
  return async ({ input }, cwd, context) => {
    context.signal?.throwIfAborted()
    const confinement = { ...access, restrictToCwd, approvalGranted: context.approvalGranted }
    const resolvePath = (path: string) => resolveFilePath(cwd, path, confinement)

    // No call at the same time may change a file between its reading and its writing, so nothing here waits.
    const lines = normalizePatchInput(input)
    // The keys are the paths as the patch writes them, which the parser and `patchToChanges` use
    // to look files up again.
    const files = new Map(listUpdatedFiles(lines).map((path) => [path, loadFile(path, resolvePath(path), encoding)]))
    const patch = parsePatch(lines, new Map([...files].map(([path, { text }]) => [path, text])))
    // A hunk without a match stops the whole patch here, while the disk is still untouched.
    if (patch.warnings.length > 0) throw new PatchError(formatSkippedHunkFailure(patch.warnings))
    const applied = applyChanges(patchToChanges(patch, files), resolvePath, encoding)

    // A moved file counts with both its old and its new path.
    const changedPaths = applied.flatMap(({ paths }) => paths)
    await announceChanges(onFilesChanged, changedPaths, cwd, context)
    return [
      'Successfully applied patch to the following files:',
      ...applied.map(({ entry }) => entry),
      ...(patch.fuzz > 0 ? [`Note: Patch applied with fuzz factor ${patch.fuzz}`] : []),
    ].join('\n')
  }
}

/** The absolute path of a file that a patch may write. */
function resolveFilePath(cwd: string, path: string, options: Omit<ConfinementOptions, 'kind'>): string {
  try {
    return resolveConfinedPath(cwd, path, { ...options, kind: 'write' })
  } catch (error) {
    throw new PatchError(formatError(error), { cause: error })
  }
}

function loadFile(path: string, absolute: string, encoding: BufferEncoding): TextFile {
  try {
    return readTextFile(absolute, encoding)
  } catch (error) {
    // `ENOTDIR` means that a part of the path is a file, as in `b/x` when `b` is one, so the file
    // is missing there too. Other errors, such as a refused encoding, pass through unchanged.
    if (!hasErrorCode(error, 'ENOENT', 'ENOTDIR')) throw error
    throw new PatchError(`File not found: ${path}`, { cause: error })
  }
}
