import { randomUUID } from 'node:crypto'
import { existsSync, readdirSync, rmSync, statSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { assertSafePathSegment } from '@loomdesk/engine-shared'
import {
  createDurableDirectory,
  findPreservedFile,
  hasErrorCode,
  NewerFileError,
  readFileStamp,
  readJsonPreservingCorrupt,
  refuseNewerFile,
  withFileLock,
} from '@loomdesk/engine-shared/storage'
import { localizedText } from '@loomdesk/ipc'
import {
  type DamagedFlowboard,
  type FlowboardDiagram,
  FlowboardDiagramSchema,
  type FlowboardRevision,
  type FlowboardSummary,
  type ProjectFlowboard,
} from '@loomdesk/ipc/areas/flowboard'
import { z } from 'zod'
import { createEmptyDiagram, findUnknownValues } from '../../shared/flowboards/diagram.ts'
import {
  mergeAgentDiagram,
  pinUserEdit,
  readPins,
  type RefusedFlowboardChange,
  writePins,
} from '../../shared/flowboards/flowboardPins.ts'
import type { ServiceBase } from '../service/index.ts'
import {
  addRevision,
  type Board,
  type BoardHead,
  isBoard,
  readBoard,
  readRevision,
  toBoard,
  writeBoard,
} from './boardFile.ts'
import { migrateBoard } from './migrateBoard.ts'
import { removeDurably, renameDurably, replaceFile } from './replaceFile.ts'

const CACHED_BOARDS = 4

export interface FlowboardChange {
  source: 'user' | 'agent'
  reason?: string
  /** The change is refused when the board has another one by now. */
  expectedRevision?: number
}

type CreateConversation = (board: { title: string; pendingSummary?: string }) => Promise<void>

interface NewBoard {
  flowboardId?: string
  /** What the board is created for. */
  pendingSummary?: string
  createConversation?: CreateConversation
}

/** Names a board that is set aside, to be deleted or put back. */
export interface StagedFlowboard {
  projectId: string
  flowboardId: string
}

interface Cached<T> {
  stamp: string
  value: T
}

/**
 * Keeps the boards of each project, each in a file of its own with its latest revisions. Several processes may change one
 * board: each change is made to what is the latest by then.
 */
export class FlowboardStore {
  readonly #needs: Pick<ServiceBase, 'log' | 'now'>
  readonly #folder: string
  /** The one that was used last stands at the end. */
  readonly #boards = new Map<string, Cached<Board>>()
  readonly #summaries = new Map<string, Cached<FlowboardSummary>>()

  constructor({ dataDir, log, now }: Pick<ServiceBase, 'dataDir' | 'log' | 'now'>) {
    this.#needs = { log, now }
    this.#folder = join(dataDir, 'flowboards')
  }

  /** The one that was changed last stands first. Damaged boards are named apart, and close no others. */
  async list(projectId: string): Promise<{ flowboards: FlowboardSummary[]; damaged: DamagedFlowboard[] }> {
    const names = listFolder(this.#folderOf(projectId))
    const ids = new Set(names.map((name) => BOARD_FILE.exec(name)?.[1]).filter((id) => id !== undefined))
    const flowboards: FlowboardSummary[] = []
    const damaged: DamagedFlowboard[] = []
    for (const id of [...ids].toSorted()) {
      try {
        const summary = await this.getSummary(projectId, id)
        if (summary) flowboards.push(summary)
      } catch (error) {
        if (error instanceof DamagedFlowboardError) damaged.push({ id, projectId, copy: error.copy })
        else if (error instanceof NewerFileError) damaged.push({ id, projectId, copy: error.filePath })
        else if (hasErrorCode(error, 'EACCES', 'EPERM', 'EISDIR')) {
          this.#needs.log.error({ err: error, projectId }, 'A flowboard cannot be read')
          damaged.push({ id, projectId, copy: this.#pathOf(projectId, id) })
        } else throw error
      }
    }
    return { flowboards: flowboards.toSorted((a, b) => compare(b.updatedAt, a.updatedAt)), damaged }
  }

  /** Answers a board without its diagram. The file is only read again when it has changed. */
  async getSummary(projectId: string, flowboardId: string): Promise<FlowboardSummary | undefined> {
    const path = this.#pathOf(projectId, flowboardId)
    const stamp = readFileStamp(path)
    const cached = this.#summaries.get(path)
    if (stamp !== '' && cached?.stamp === stamp) return cached.value
    const board = await this.#read(projectId, flowboardId)
    if (!board) return undefined
    const summary = toSummary(projectId, flowboardId, board)
    this.#summaries.set(path, { stamp, value: summary })
    return summary
  }

  async get(projectId: string, flowboardId: string): Promise<ProjectFlowboard | undefined> {
    const board = await this.#read(projectId, flowboardId)
    return board && toFlowboard(projectId, flowboardId, board)
  }

  /**
   * Answers the revisions, the oldest first: the one with which the board was created, and the latest. None without a
   * board.
   */
  async getRevisions(projectId: string, flowboardId: string): Promise<FlowboardRevision[]> {
    const board = await this.#read(projectId, flowboardId)
    return board ? readRevisions(board) : []
  }

  /** Creates a board with its conversation, which nobody else can give to it before. */
  async create(
    projectId: string,
    title: string,
    { flowboardId = randomUUID(), pendingSummary, createConversation }: NewBoard = {},
  ): Promise<ProjectFlowboard> {
    const path = this.#pathOf(projectId, flowboardId)
    const pendingSessionSummary = pendingSummary?.trim()
    if (pendingSessionSummary === '') throw new Error('A pending Flowboard session summary cannot be empty.')
    const revision = { revision: 0, timestamp: this.#needs.now(), source: 'user', diagram: createEmptyDiagram() }
    const board = toBoard({ title, pendingSessionSummary, revisions: [revision] })
    createDurableDirectory(this.#folderOf(projectId))
    return this.#lock(path, async () => {
      await this.#write(path, board)
      if (createConversation) await this.#complete(path, board, createConversation)
      return toFlowboard(projectId, flowboardId, board)
    })
  }

  /**
   * Gives the board its conversation, which begins with what the board was created for. Only one process does so at a time, and
   * a repetition after a crash is harmless.
   */
  async complete(projectId: string, flowboardId: string, createConversation: CreateConversation): Promise<void> {
    const board = await this.#withBoard(projectId, flowboardId, async (found, path) => {
      await this.#complete(path, found, createConversation)
      return true
    })
    if (!board) throw new Error(`Cannot complete Flowboard ${flowboardId}: canonical file is missing.`)
  }

  /** Changes the title, which belongs to no revision. */
  async rename(projectId: string, flowboardId: string, title: string): Promise<ProjectFlowboard | undefined> {
    return this.#withBoard(projectId, flowboardId, async (board, path) => {
      const renamed = { ...board, head: { ...board.head, title } }
      if (title !== board.head.title) await this.#write(path, renamed)
      return toFlowboard(projectId, flowboardId, renamed)
    })
  }

  /**
   * Changes the diagram as it is by then, with an edit that answers a new one. What a person changes is theirs: agents leave it
   * as it is, and what they wanted of it is in the answer. Undefined: there is no such board.
   */
  async change<Result>(
    projectId: string,
    flowboardId: string,
    { source, reason, expectedRevision }: FlowboardChange,
    edit: (diagram: FlowboardDiagram) => { diagram: FlowboardDiagram; result: Result },
  ): Promise<{ flowboard: ProjectFlowboard; result: Result; refused: RefusedFlowboardChange[] } | undefined> {
    return this.#withBoard(projectId, flowboardId, async (board, path) => {
      const { revision, diagram: current } = board.latest
      if (expectedRevision !== undefined && expectedRevision !== revision) {
        throw new FlowboardRevisionConflictError(flowboardId, expectedRevision, revision)
      }
      const { diagram: proposal, result } = edit(current)
      const pins = readPins(board.head.fijados)
      const { diagram, refused } =
        source === 'agent' ? mergeAgentDiagram(current, proposal, pins) : { diagram: proposal, refused: [] }
      const checked = await checkDiagram(board, diagram)
      const head = source === 'agent' ? board.head : pinInHead(board.head, pinUserEdit(pins, current, checked))
      const timestamp = this.#needs.now()
      const changed = addRevision(board, head, { revision: revision + 1, timestamp, source, reason, diagram: checked })
      await this.#write(path, changed)
      return { flowboard: toFlowboard(projectId, flowboardId, changed), result, refused }
    })
  }

  /** Puts another diagram in the place of the latest. Undefined: there is no such board. */
  async save(
    projectId: string,
    flowboardId: string,
    diagram: FlowboardDiagram,
    change: FlowboardChange,
  ): Promise<{ flowboard: ProjectFlowboard; refused: RefusedFlowboardChange[] } | undefined> {
    return this.change(projectId, flowboardId, change, () => ({ diagram, result: undefined }))
  }

  /** Takes back a creation. What people have worked on is deleted in two steps, see `stageDelete`. */
  async delete(projectId: string, flowboardId: string): Promise<boolean> {
    const path = this.#pathOf(projectId, flowboardId)
    return this.#lock(path, () => existsSync(path) && this.#removeFile(path, path))
  }

  /**
   * Sets a board aside, whole. A damaged one is not there any more either, though its copy stays. Undefined: there is no such
   * board.
   */
  async stageDelete(projectId: string, flowboardId: string): Promise<StagedFlowboard | undefined> {
    const path = this.#pathOf(projectId, flowboardId)
    const staged = { projectId, flowboardId }
    return this.#lock(path, async () => {
      const isStaged = existsSync(stagedPath(path))
      try {
        if (!(await this.#read(projectId, flowboardId))) return isStaged ? staged : undefined
      } catch (error) {
        if (!(error instanceof DamagedFlowboardError) || existsSync(path) || isStaged) throw error
        await replaceFile(stagedPath(path), [])
        return staged
      }
      if (isStaged) throw new Error(`Flowboard ${flowboardId} already has a staged deletion.`)
      await renameDurably(path, stagedPath(path))
      return staged
    })
  }

  async restoreDelete({ projectId, flowboardId }: StagedFlowboard): Promise<void> {
    const path = this.#pathOf(projectId, flowboardId)
    await this.#lock(path, async () => {
      const [isThere, staged] = [existsSync(path), statSync(stagedPath(path), { throwIfNoEntry: false })]
      if (isThere && !staged) return
      const refusal = `Cannot restore staged Flowboard ${flowboardId}`
      if (isThere) throw new Error(`${refusal}: canonical file also exists.`)
      if (!staged) throw new Error(`${refusal}: tombstone is missing.`)
      if (staged.size === 0) await removeDurably(stagedPath(path))
      else await renameDurably(stagedPath(path), path)
    })
  }

  /** Deletes for good what was set aside, and answers whether something was. */
  async commitDelete({ projectId, flowboardId }: StagedFlowboard): Promise<boolean> {
    const path = this.#pathOf(projectId, flowboardId)
    return this.#lock(path, () => existsSync(stagedPath(path)) && this.#removeFile(path, stagedPath(path)))
  }

  /** Ends the deletions that a crash has left half-way: a board is put back when it is still needed. */
  async recoverStagedDeletes(
    projectId: string,
    isNeeded: (flowboardId: string) => boolean,
  ): Promise<{ restored: string[]; committed: string[] }> {
    const names = listFolder(this.#folderOf(projectId)).filter((name) => name.endsWith(STAGED))
    const recovery = { restored: [] as string[], committed: [] as string[] }
    for (const name of names.toSorted()) {
      const flowboardId = name.slice(0, -STAGED.length)
      if (isNeeded(flowboardId)) {
        await this.restoreDelete({ projectId, flowboardId })
        recovery.restored.push(flowboardId)
      } else {
        await this.commitDelete({ projectId, flowboardId })
        recovery.committed.push(flowboardId)
      }
    }
    return recovery
  }

  /** Removes all that is left of a project's boards, the copies of damaged ones included. */
  async removeProject(projectId: string): Promise<void> {
    const folder = this.#folderOf(projectId)
    // Deleting each board waits for pending writes, which find no board afterwards.
    for (const { id } of (await this.list(projectId)).flowboards) await this.delete(projectId, id)
    rmSync(folder, { recursive: true, force: true })
  }

  async #complete(path: string, { head, ...rest }: Board, createConversation: CreateConversation): Promise<void> {
    const { title, pendingSessionSummary, ...others } = head
    await createConversation({ title, pendingSummary: pendingSessionSummary })
    if (pendingSessionSummary !== undefined) await this.#write(path, { ...rest, head: { title, ...others } })
  }

  #withBoard<T>(
    projectId: string,
    flowboardId: string,
    section: (board: Board, path: string) => Promise<T>,
  ): Promise<T | undefined> {
    const path = this.#pathOf(projectId, flowboardId)
    return this.#lock(path, async () => {
      const board = await this.#read(projectId, flowboardId)
      return board && section(board, path)
    })
  }

  /** Keeps others from a board meanwhile. Without the project's folder there is none to keep them from. */
  async #lock<T>(path: string, section: () => T | Promise<T>): Promise<T> {
    return existsSync(join(path, '..')) ? withFileLock(path, section) : section()
  }

  async #write(path: string, board: Board): Promise<void> {
    await replaceFile(path, writeBoard(board))
    this.#remember(path, { stamp: readFileStamp(path), value: board })
  }

  async #read(projectId: string, flowboardId: string): Promise<Board | undefined> {
    const path = this.#pathOf(projectId, flowboardId)
    const stamp = readFileStamp(path)
    const cached = this.#boards.get(path)
    if (stamp !== '' && cached?.stamp === stamp) {
      this.#remember(path, cached)
      return cached.value
    }
    this.#boards.delete(path)
    const board = await this.#load(path, `${flowboardId} (proyecto ${projectId})`)
    if (board) this.#remember(path, { stamp, value: board })
    return board
  }

  async #load(path: string, name: string): Promise<Board | undefined> {
    const file = await readIfPresent(path)
    const board = file && (await readBoard(file))
    if (board) return board

    // Boards of other versions, and damaged ones. While another program writes the file, this waits.
    const migrate = (value: unknown) => migrateBoard(value, this.#needs.now)
    const reading = readJsonPreservingCorrupt(path, (value) => {
      refuseNewerFile(path, value)
      return isBoard(migrate(value))
    })
    if (reading.state === 'read') return toBoard(migrate(reading.value))
    if (reading.state === 'corrupt') {
      const { error, preservedPath } = reading
      this.#needs.log.error({ err: error, path, preservedPath }, 'A flowboard is damaged')
      const whereabouts = preservedPath === null ? '' : ` Se ha apartado una copia en ${preservedPath}.`
      throw new DamagedFlowboardError(
        `Flowboard ilegible ${name}: ${error.message}.${whereabouts}`,
        preservedPath ?? path,
      )
    }
    const copy = findPreservedFile(path)
    if (copy === undefined || existsSync(stagedPath(path)) || existsSync(deletedPath(path))) return undefined
    const message = `Flowboard ilegible ${name}: no existe una copia válida. Se conserva una copia en ${copy}.`
    throw new DamagedFlowboardError(message, copy)
  }

  #remember(path: string, board: Cached<Board>): void {
    this.#boards.delete(path)
    this.#boards.set(path, board)
    const [oldest] = this.#boards.keys()
    if (oldest !== undefined && this.#boards.size > CACHED_BOARDS) this.#boards.delete(oldest)
  }

  /** The copies of damaged files stay. A mark says that nobody misses the board itself. */
  async #removeFile(path: string, file: string): Promise<true> {
    if (findPreservedFile(path) !== undefined) await replaceFile(deletedPath(path), [])
    await removeDurably(file)
    this.#boards.delete(path)
    this.#summaries.delete(path)
    return true
  }

  #folderOf(projectId: string): string {
    return join(this.#folder, assertSafePathSegment(projectId, 'Project id'))
  }

  #pathOf(projectId: string, flowboardId: string): string {
    return join(this.#folderOf(projectId), `${assertSafePathSegment(flowboardId, 'Flowboard id')}.json`)
  }
}

/** Somebody else has changed the board since the caller has read it. */
export class FlowboardRevisionConflictError extends Error {
  override readonly name = 'FlowboardRevisionConflictError'
  readonly flowboardId: string
  readonly expectedRevision: number
  readonly actualRevision: number

  constructor(flowboardId: string, expectedRevision: number, actualRevision: number) {
    super(
      `Flowboard ${flowboardId} changed from revision ${expectedRevision} to ${actualRevision}. Reload it before saving again.`,
    )
    this.flowboardId = flowboardId
    this.expectedRevision = expectedRevision
    this.actualRevision = actualRevision
  }
}

/**
 * The file of a board cannot be read. That lasts until somebody puts a sound one in its place, or deletes the board.
 */
export class DamagedFlowboardError extends Error {
  override readonly name = 'DamagedFlowboardError'
  readonly copy: string

  constructor(message: string, copy: string) {
    super(localizedText(message, 'flowboardFailure.damaged', { path: copy }))
    this.copy = copy
  }
}

const BOARD_FILE = /^(.+?)\.json(?:\.corrupt-\d+)?$/

const STAGED = '.json.deleting'

function stagedPath(path: string): string {
  return `${path}.deleting`
}

function deletedPath(path: string): string {
  return `${path}.deleted`
}

function toFlowboard(projectId: string, id: string, board: Board): ProjectFlowboard {
  // Callers may keep the diagram and change it.
  return { ...toSummary(projectId, id, board), diagram: structuredClone(board.latest.diagram) }
}

function toSummary(projectId: string, id: string, { head, revisions, latest }: Board): FlowboardSummary {
  return {
    id,
    projectId,
    title: head.title,
    revision: latest.revision,
    createdAt: new Date(revisions[0]!.timestamp).toISOString(),
    updatedAt: new Date(latest.timestamp).toISOString(),
  }
}

async function readRevisions({ revisions }: Board): Promise<FlowboardRevision[]> {
  const read: FlowboardRevision[] = []
  for (const { bytes } of revisions) {
    read.push(readRevision(bytes))
    await setImmediate()
  }
  return read
}

/** Refuses what nobody could draw. But what a later version has drawn may stay, and come back from an earlier revision. */
async function checkDiagram(board: Board, diagram: FlowboardDiagram): Promise<FlowboardDiagram> {
  const data = parseDiagram(diagram)
  const known = new Set(findUnknownValues(board.latest.diagram))
  const unknown = findUnknownValues(data).filter((value) => !known.has(value))
  if (unknown.length === 0) return data
  const earlier = new Set((await readRevisions(board)).flatMap((revision) => findUnknownValues(revision.diagram)))
  const refused = unknown.filter((value) => !earlier.has(value))
  if (refused.length > 0) throw new Error(`Flowboards cannot have this: ${refused.join(', ')}`)
  return data
}

export function parseDiagram(diagram: unknown): FlowboardDiagram {
  const { data, error } = FlowboardDiagramSchema.safeParse(diagram)
  if (!data) throw new Error(`This is no diagram: ${z.prettifyError(error)}`, { cause: error })
  return data
}

function pinInHead(head: BoardHead, pins: ReturnType<typeof readPins>): BoardHead {
  return { ...head, fijados: { ...head.fijados, ...writePins(pins) } }
}

function listFolder(path: string): string[] {
  return existsSync(path) ? readdirSync(path) : []
}

async function readIfPresent(path: string): Promise<Buffer | undefined> {
  try {
    return await readFile(path)
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined
    throw error
  }
}

function compare(a: string, b: string): number {
  if (a === b) return 0
  return a < b ? -1 : 1
}
