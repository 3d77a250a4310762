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

export interface AppliedChange {
  /** What to report, with the paths as the patch writes them. */
  entry: string
  /** The absolute paths of the files that changed, appeared or went. */
  paths: string[]
}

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

/** Answers the absolute path of a file that may be written, or throws. */
type ResolvePath = (path: string) => string

/** Makes all changes or none. */
export function applyChanges(
  changes: readonly FileChange[],
  resolvePath: ResolvePath,
  encoding: BufferEncoding,
): AppliedChange[] {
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
  return steps
}

interface Step extends AppliedChange {
  run(transaction: FileTransaction): void
}

/** Refuses whatever can be refused before anything is written. */
function planStep(change: FileChange, resolvePath: ResolvePath, encoding: BufferEncoding): Step {
  const { path } = change
  if (change.type === 'delete') {
    const file = resolveRemovedFile(path, resolvePath)
    return { entry: `${path}: [deleted]`, paths: [file], run: (transaction) => transaction.remove(file) }
  }
  const contents = encodeText(change.newFile, encoding)
  if (change.type === 'add') {
    const file = resolveNewFile(path, resolvePath)
    return { entry: path, paths: [file], run: (transaction) => transaction.create(file, contents) }
  }
  if (change.movePath !== undefined) return planMove(path, change.movePath, contents, resolvePath)
  const file = resolvePath(path)
  return { entry: path, paths: [file], run: (transaction) => transaction.rewrite(file, contents) }
}

function planMove(path: string, movePath: string, contents: Uint8Array, resolvePath: ResolvePath): Step {
  const entry = `${path} -> ${movePath}`
  const source = resolveRemovedFile(path, resolvePath)
  const spelling = resolvePath(movePath)
  if (resolveRealPath(spelling) === resolveRealPath(source)) {
    return {
      entry,
      paths: [source, spelling],
      run(transaction) {
        transaction.rewrite(source, contents)
        transaction.respell(source, spelling)
      },
    }
  }
  const target = resolveNewFile(movePath, resolvePath)
  return {
    entry,
    paths: [source, target],
    run(transaction) {
      transaction.create(target, contents, permissionBits(source))
      transaction.remove(source)
    },
  }
}

function resolveNewFile(path: string, resolvePath: ResolvePath): string {
  const file = resolvePath(path)
  if (existsSync(file)) throw new PatchError(`${path} exists already, and a patch only overwrites what it updates.`)
  // Through a link to a file that does not exist yet, that file is created.
  return resolveRealPath(file)
}

function resolveRemovedFile(path: string, resolvePath: ResolvePath): string {
  const file = resolvePath(path)
  const entry = lstatSync(file, { throwIfNoEntry: false })
  if (!entry) throw new PatchError(`File not found: ${path}`)
  if (entry.isDirectory()) throw new PatchError(`Path is not a file: ${path}`)
  // The link goes, not what it leads to, so the folder where it lies counts too.
  if (entry.isSymbolicLink()) resolvePath(dirname(file))
  return file
}
