import { existsSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { hasErrorCode, readJsonPreservingCorrupt, writeJsonAtomic } from '@loomdesk/engine-shared/storage'
import { type Project, ProjectPlanSchema, type ProjectPlan, ProjectSchema } from '@loomdesk/ipc/areas/project'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'
import { addReader, type CopyReaders, CopyReadersSchema, tryToWriteCopy } from './copyReaders.ts'

/** When the account service said so last, as ISO 8601. */
export interface Synced {
  lastSyncedAt: string
}

export interface StoredProject extends Synced {
  project: Project
  readers: CopyReaders
}

export interface StoredPlans extends Synced {
  readers: CopyReaders
  plans: ProjectPlan[]
  source: 'server'
  /** Changes with the list of plans and with each of them. */
  version: string
}

const SyncedSchema = z.looseObject({ lastSyncedAt: z.string(), readers: CopyReadersSchema })
const PlansMetadataSchema = SyncedSchema.extend({ source: z.literal('server'), version: z.string() })

/** How long an unchanged copy is not written again, so that its age may be that much too high. */
const REWRITE_MS = 60 * 60 * 1000

/**
 * A copy of what the account service has said last about projects and their plans, for times without a network. A damaged
 * file fails with its path: nobody may take it for a project without content.
 */
export class ProjectStore {
  readonly #folder: string
  readonly #now: () => number
  readonly #log: ServiceBase['log']
  /** What this process has written last, by path. */
  readonly #written = new Map<string, { text: string; at: number }>()

  constructor({ dataDir, log, now }: Pick<ServiceBase, 'dataDir' | 'log' | 'now'>) {
    this.#log = log
    this.#folder = join(dataDir, 'projects')
    this.#now = now
  }

  writeProject(project: Project, accountId: string | undefined): StoredProject {
    const path = this.#getProjectPath(project.id)
    const stored = { project, readers: addReader(readReaders(path), accountId), lastSyncedAt: this.#getTime() }
    this.#write(path, stored)
    return stored
  }

  readProject(projectId: string): StoredProject | undefined {
    const path = this.#getProjectPath(projectId)
    const value = readJson(path, `Project file "${projectId}"`)
    if (value === undefined) return undefined
    const { success, data } = SyncedSchema.safeParse(value)
    if (!success) throw new Error(`Project file "${projectId}" is missing "lastSyncedAt" (${path})`)
    const project = parse(ProjectSchema, data.project, `Project file "${projectId}" is malformed (${path})`)
    return { project, lastSyncedAt: data.lastSyncedAt, readers: data.readers }
  }

  writeSessionSnapshots(projectId: string, plans: ProjectPlan[], accountId: string | undefined): StoredPlans {
    const path = this.#getPlansPath(projectId)
    const entries = plans.map(({ id, updatedAt }) => `${id}:${updatedAt}`)
    const version = entries.toSorted().join('|')
    const readers = addReader(readReaders(path), accountId)
    const stored: StoredPlans = { plans, source: 'server', version, readers, lastSyncedAt: this.#getTime() }
    this.#write(path, stored)
    return stored
  }

  readSessionSnapshots(projectId: string): StoredPlans | undefined {
    const path = this.#getPlansPath(projectId)
    const name = `Project plans file for "${projectId}"`
    const value = readJson(path, name)
    if (value === undefined) return undefined
    const { success, data } = PlansMetadataSchema.safeParse(value)
    if (!success) throw new Error(`Project session snapshot for "${projectId}" is missing metadata (${path})`)
    const plans = parse(z.array(ProjectPlanSchema), data.plans, `${name} is malformed (${path})`)
    const { source, version, lastSyncedAt, readers } = data
    return { plans, source, version, lastSyncedAt, readers }
  }

  /** Takes the copies from an account, and away with the last one. */
  removeReader(projectId: string, accountId: string | undefined): void {
    const copies = [this.#getProjectPath(projectId), this.#getPlansPath(projectId)].map((path) => {
      const known = readReaders(path)
      return { path, known, readers: known.filter((reader) => reader !== accountId) }
    })
    if (copies.every(({ known, readers }) => known.length === readers.length)) return
    if (copies.every(({ readers }) => readers.length === 0)) {
      this.removeProject(projectId)
      return
    }
    for (const { path, known, readers } of copies) {
      const reading = readJsonPreservingCorrupt(path)
      if (known.length === readers.length || reading.state !== 'read') continue
      this.#written.delete(path)
      writeJsonAtomic(path, { ...(reading.value as object), readers })
    }
  }

  /** The plans of all projects, whoever has read them. */
  listPlanIds(): string[] {
    return this.#listNames()
      .filter((name) => !name.includes('.json'))
      .flatMap((projectId) => this.readSessionSnapshots(projectId)?.plans ?? [])
      .map(({ id }) => id)
  }

  /** Removes what this computer keeps of a project. The account service keeps its own. */
  removeProject(projectId: string): void {
    rmSync(this.#getProjectPath(projectId), { force: true })
    rmSync(join(this.#folder, projectId), { recursive: true, force: true })
  }

  /** Skips the write of an unchanged copy: an open project is read every few seconds. */
  #write(path: string, { lastSyncedAt, ...content }: Synced): void {
    const known = this.#written.get(path)
    const text = JSON.stringify(content)
    const isFresh = known?.text === text && Date.parse(lastSyncedAt) - known.at < REWRITE_MS && existsSync(path)
    if (isFresh) return
    const isKept = tryToWriteCopy(this.#log, path, () => ({ ...content, lastSyncedAt }))
    if (isKept) this.#written.set(path, { text, at: Date.parse(lastSyncedAt) })
  }

  #listNames(): string[] {
    try {
      return readdirSync(this.#folder)
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT')) return []
      throw error
    }
  }

  #getProjectPath(projectId: string): string {
    return join(this.#folder, `${requireProjectId(projectId)}.json`)
  }

  #getPlansPath(projectId: string): string {
    return join(this.#folder, requireProjectId(projectId), 'plans.json')
  }

  #getTime(): string {
    return new Date(this.#now()).toISOString()
  }
}

/** Projects give files and folders their names, and "." would be the folder of all. */
function requireProjectId(id: string): string {
  if (id === '' || id === '.' || /[/\\]|\.\./.test(id)) throw new Error(`Invalid project id: "${id}"`)
  return id
}

/** The accounts that have read a copy, or none when it is damaged. */
function readReaders(path: string): CopyReaders {
  try {
    const reading = readJsonPreservingCorrupt(path)
    const { data } = SyncedSchema.safeParse(reading.state === 'read' ? reading.value : undefined)
    return data?.readers ?? []
  } catch {
    return []
  }
}

function readJson(path: string, name: string): unknown {
  const reading = readJsonPreservingCorrupt(path)
  if (reading.state === 'missing') return undefined
  if (reading.state === 'read') return reading.value
  throw new Error(`${name} is not valid JSON (${path}): ${reading.error.message}`, { cause: reading.error })
}

function parse<Schema extends z.ZodType>(schema: Schema, value: unknown, failure: string): z.output<Schema> {
  const { success, data, error } = schema.safeParse(value)
  if (success) return data
  throw new Error(`${failure}: ${z.prettifyError(error)}`)
}
