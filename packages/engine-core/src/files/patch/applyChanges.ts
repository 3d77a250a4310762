import { existsSync, lstatSync } from 'node:fs'
import { dirname } from 'node:path'
import { permissionBits } from '@loomdesk/engine-shared/storage'
import { resolveRealPath } from '../../access/index.ts'
import { encodeText, type TextFile } from '../textFile.ts'
import { applyChunks } from './applyChunks.ts'
import { FileTransaction } from './fileTransaction.ts'
import type { Patch } from './parsePatch.ts'
import { PatchError } from './patchError.ts'

/** What becomes of one file. */
export type FileChange = { path: string } & (
  | { type: 'add'; newFile: TextFile }
  | { type: 'update'; newFile: TextFile; movePath?: string }
  | { type: 'delete' }
)

/** Works out the new contents from the present ones. */
export function patchToChanges(patch: Patch, files: ReadonlyMap<string, TextFile>): FileChange[] {
  return [...patch.actions].map(([path, action]): FileChange => {
    if (action.type === 'delete') return { type: 'delete', path }
    if (action.type === 'add') return { type: 'add', path, newFile: { text: action.newFile, bom: false } }
    const { text, bom } = files.get(path) ?? { text: '', bom: false }
    const newFile = { text: applyChunks(text, action.chunks, path), bom }
    return { type: 'update', path, newFile, movePath: action.movePath }
  })
}

/**
 * Makes all changes or none. `resolvePath` answers the absolute path that may be written, or throws. Answers one line for
 * each changed file.
 */
export function applyChanges(
  changes: readonly FileChange[],
  resolvePath: (path: string) => string,
  encoding: BufferEncoding,
): string[] {
  const steps = changes.map((change) => planStep(change, resolvePath, encoding))
  const touched = steps.flatMap(({ paths }) => [...new Set(paths.map((path) => resolveRealPath(path)))])
  const twice = touched.find((path, index) => touched.indexOf(path) !== index)
  if (twice !== undefined) throw new PatchError(`The patch changes one file in several sections: ${twice}`)

  const transaction = new FileTransaction()
  try {
    for (const { run } of steps) run(transaction)
  } catch (error) {
    transaction.rollBack(error)
  }
  transaction.commit()
  return steps.map(({ entry }) => entry)
}

interface Step {
  entry: string
  paths: string[]
  run(transaction: FileTransaction): void
}

/** Refuses what cannot be done before anything is written. */
function planStep(change: FileChange, resolvePath: (path: string) => string, encoding: BufferEncoding): Step {
  const { path } = change
  const source = resolvePath(path)
  const realSource = resolveRealPath(source)
  const sourceEntry = lstatSync(source, { throwIfNoEntry: false })
  const removesSource = change.type === 'delete' || (change.type === 'update' && change.movePath !== undefined)
  // The link itself goes, so the place where it lies counts too.
  if (removesSource && sourceEntry?.isSymbolicLink()) resolvePath(dirname(source))

  if (change.type === 'delete') {
    if (!sourceEntry) throw new PatchError(`File not found: ${path}`)
    if (sourceEntry.isDirectory()) throw new PatchError(`Path is not a file: ${path}`)
    return { entry: `${path}: [deleted]`, paths: [source], run: (transaction) => transaction.remove(source) }
  }
  const bytes = encodeText(change.newFile, encoding)
  if (change.type === 'add') {
    refuseExisting(path, source)
    return { entry: path, paths: [source], run: (transaction) => transaction.create(realSource, bytes) }
  }
  const { movePath } = change
  if (movePath === undefined) {
    return { entry: path, paths: [source], run: (transaction) => transaction.rewrite(realSource, bytes) }
  }

  const target = resolvePath(movePath)
  const realTarget = resolveRealPath(target)
  const isSameFile = realTarget === realSource
  if (!isSameFile) refuseExisting(movePath, target)
  return {
    entry: `${path} -> ${movePath}`,
    paths: [source, target],
    run(transaction) {
      if (isSameFile) {
        transaction.rewrite(realSource, bytes)
        transaction.respell(source, target)
      } else {
        transaction.create(realTarget, bytes, permissionBits(source))
        transaction.remove(source)
      }
    },
  }
}

function refuseExisting(path: string, absolute: string): void {
  if (existsSync(absolute)) {
    throw new PatchError(`${path} exists already. Update it, or delete it first.`)
  }
}
