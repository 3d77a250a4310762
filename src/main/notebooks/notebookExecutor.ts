import { randomUUID } from 'node:crypto'
import { readFileSync, realpathSync, statSync } from 'node:fs'
import { resolve } from 'node:path'
import type { PathScope } from '@loomdesk/engine-core/access'
import { resolveConfinedPath } from '@loomdesk/engine-core/files'
import type { ToolExecutors } from '@loomdesk/engine-core/tools'
import { type AgentToolContext, isPathInside } from '@loomdesk/engine-shared'
import { AtomicWriteDurabilityError, writeFileAtomic } from '@loomdesk/engine-shared/storage'
import { lockDocument } from '../documents/index.ts'
import {
  appendCell,
  type Cell,
  fingerprint,
  joinText,
  type Notebook,
  parseNotebook,
  replaceCell,
} from './notebookFile.ts'
import { isCut, restoreFiles, showCells, showWholeCell } from './showCells.ts'

type NotebookExecutor = NonNullable<ToolExecutors['notebook']>
type NotebookInput = Parameters<NotebookExecutor>[0]

interface Needs {
  /** The folder in which notebooks are locked: a lock beside one would lie in the person's repository. */
  dataDir: string
  /** Says what the agent of a session may touch. */
  getScope(sessionId: string): PathScope
}

const MAX_BYTES = 256 * 1024 * 1024

/** Reads and edits notebooks for agents, with one writer at a time for each file. */
export function createNotebookExecutor({ dataDir, getScope }: Needs): NotebookExecutor {
  /** For each agent and notebook, the states in which it was read: as a whole, and single cells by their index. */
  const readings = new Map<string, Map<number | undefined, string>>()

  return async (input, cwd, context) => {
    const locate = () => {
      const path = confinedNotebook(input.path, cwd)
      const kind = input.operation === 'read' ? 'read' : 'write'
      const { approvalGranted = false } = context
      resolveConfinedPath(cwd, path, { scope: getScope(context.sessionId), kind, approvalGranted })
      return path
    }
    const path = locate()
    const key = JSON.stringify([context.sessionId, path])
    const seen = readings.get(key) ?? new Map<number | undefined, string>()
    if (input.operation === 'read') {
      const { cells } = parseNotebook(readNotebook(path))
      const selected = selectCells(cells, input, context)
      readings.set(key, seen.set(input.cellIndex, fingerprint(cells)))
      return { cells: selected }
    }
    return lockDocument(dataDir, path, () => {
      // Other programs know nothing of the lock, so nothing may wait from here to the end.
      context.signal?.throwIfAborted()
      if (locate() !== path) throw new Error('The notebook has been moved. Try again.')
      const json = readNotebook(path)
      const notebook = parseNotebook(json)
      const state = fingerprint(notebook.cells)
      if (input.operation === 'update_cell') requireReading(seen, input.cellIndex, state)
      const change =
        input.operation === 'update_cell' ? updateCell(json, notebook, input) : addCell(json, notebook, input)
      if (change.json !== json) writeNotebook(path, change.json)
      // Whoever has not seen what others wrote does not know it by a change of their own.
      const nextState = fingerprint(change.cells)
      for (const [cell, seenState] of seen) if (seenState === state) seen.set(cell, nextState)
      return change.report
    })
  }
}

/** An index means another cell once somebody has inserted one above it. */
function requireReading(
  seen: ReadonlyMap<number | undefined, string>,
  cellIndex: number | undefined,
  state: string,
): void {
  const states = [seen.get(undefined), seen.get(cellIndex)]
  if (states.includes(state)) return
  throw new Error(
    states.some((known) => known !== undefined)
      ? 'Others have changed the notebook since you read it, so the cell may stand elsewhere now. Read it again.'
      : 'Read the notebook first, to be sure which cell you mean.',
  )
}

/** Answers the real path of a notebook in the workspace. Links are followed, and must not lead out of it. */
function confinedNotebook(filePath: string, cwd: string): string {
  const path = resolve(cwd, filePath)
  requireInside(resolve(cwd), path)
  const realPath = realpathSync.native(path)
  requireInside(realpathSync.native(cwd), realPath)
  if (!realPath.toLowerCase().endsWith('.ipynb')) throw new Error('Notebook tools require a .ipynb file')
  return realPath
}

function requireInside(folder: string, path: string): void {
  if (!isPathInside(folder, path)) throw new Error('Notebook path is outside the session workspace')
}

function readNotebook(path: string): Buffer {
  const file = statSync(path)
  if (!file.isFile()) throw new Error('The notebook is not a file.')
  if (file.size > MAX_BYTES) throw new Error(`The notebook is too large: ${file.size} bytes (max: ${MAX_BYTES} bytes).`)
  return readFileSync(path)
}

function writeNotebook(path: string, json: Buffer): void {
  try {
    writeFileAtomic(path, json, { preserveMode: true, sweepStaleTemporaries: false })
  } catch (error) {
    // The new text is in place, and an agent that hears of a failure would write it again.
    if (!(error instanceof AtomicWriteDurabilityError)) throw error
  }
}

function selectCells(cells: readonly Cell[], { cellIndex }: NotebookInput, { metadata }: AgentToolContext) {
  if (cellIndex === undefined) return showCells(cells)
  return [showWholeCell(findCell(cells, cellIndex), cellIndex, metadata?.modelSupportsImages === true)]
}

interface Change {
  /** The bytes that were read, when nothing has changed. */
  json: Buffer
  cells: readonly Cell[]
  report: string
}

function updateCell(json: Buffer, { cells }: Notebook, { cellIndex, cellType, source }: NotebookInput): Change {
  if (cellIndex === undefined) throw new Error('update_cell needs the cellIndex.')
  if (cellType === undefined && source === undefined) throw new Error('update_cell needs a new source or cellType.')
  if (source !== undefined && isCut(source)) {
    throw new Error(`You have read only a part of cell ${cellIndex}. Read it alone, then write the whole of it.`)
  }
  const cell = findCell(cells, cellIndex)
  const previous = joinText(cell.source)
  const changed = { type: cellType ?? cell.cell_type, source: restoreFiles(source ?? previous, previous) }
  if (changed.type === cell.cell_type && changed.source === previous) {
    return { json, cells, report: `Cell ${cellIndex} already says this, so it stays as it is, with its outputs.` }
  }
  return {
    json: replaceCell(json, cellIndex, changed),
    cells: cells.with(cellIndex, { cell_type: changed.type, source: changed.source }),
    report: `Updated cell ${cellIndex} of ${cells.length}.`,
  }
}

function addCell(json: Buffer, { cells, hasIds }: Notebook, { cellType = 'code', source }: NotebookInput): Change {
  if (source === undefined) throw new Error('append_cell needs the source of the new cell.')
  return {
    json: appendCell(json, { type: cellType, source, id: hasIds ? randomUUID() : undefined }),
    cells: [...cells, { cell_type: cellType, source }],
    report: `Added cell ${cells.length}.`,
  }
}

function findCell(cells: readonly Cell[], index: number): Cell {
  const cell = cells[index]
  if (!cell) throw new Error(`There is no cell ${index}. The notebook has ${cells.length}, counted from 0.`)
  return cell
}
