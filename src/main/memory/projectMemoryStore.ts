import { createHash, randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { isRecord } from '@loomdesk/engine-shared'
import { StoredFile } from '@loomdesk/engine-shared/storage'
import { localizedError } from '@loomdesk/ipc'
import type { MemoryEntryKind, ProjectMemoryEntry } from '@loomdesk/ipc/areas/memory'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'
import { scanMemorySecrets } from './secretScan.ts'

const MAX_ENTRIES = 200
const MAX_TEXT = 4000

interface StoredEntry extends ProjectMemoryEntry, EntrySource {
  projectId: string
  status: string
}

/** The message in which somebody has said it. */
interface EntrySource {
  sourceSessionId?: string | undefined
  sourceMessageId?: string | undefined
}

const isEntry = (value: unknown) => isRecord(value) && typeof value.id === 'string' && typeof value.text === 'string'
const StoreFile = z.looseObject({ entries: z.array(z.custom<StoredEntry>(isEntry)) })

/** What an entry says. */
interface EntryContent {
  kind: MemoryEntryKind
  text: string
}

/** The notes of each project, in a file of its own. A project is known by its key: its id, or else its folder. */
export class ProjectMemoryStore {
  readonly #needs: Pick<ServiceBase, 'dataDir' | 'log' | 'now'>

  constructor(needs: Pick<ServiceBase, 'dataDir' | 'log' | 'now'>) {
    this.#needs = needs
  }

  /** The oldest first. */
  list(projectKey: string): StoredEntry[] {
    return this.#open(projectKey)
      .read()
      .entries.filter(({ status }) => status === 'active')
  }

  /** Fails for a text that is too long or looks like a secret: a model reads each of them. */
  async create(projectKey: string, content: EntryContent, source: EntrySource = {}): Promise<StoredEntry> {
    checkText(content.text)
    const createdAt = this.#needs.now()
    const entry: StoredEntry = {
      id: randomUUID(),
      projectId: projectKey,
      ...content,
      status: 'active',
      createdAt,
      updatedAt: createdAt,
      ...source,
    }
    await this.#change(projectKey, (entries) => {
      if (entries.length >= MAX_ENTRIES) {
        const message = `A project has at most ${MAX_ENTRIES} notes. Delete one that you no longer need.`
        throw localizedError(message, 'memoryRefusal.full', { count: MAX_ENTRIES })
      }
      return [...entries, entry]
    })
    return entry
  }

  async update(projectKey: string, id: string, content: EntryContent): Promise<void> {
    checkText(content.text)
    const updatedAt = this.#needs.now()
    await this.#change(projectKey, (entries) => {
      if (!entries.some((entry) => entry.id === id)) {
        throw localizedError('This note has been deleted meanwhile.', 'memoryRefusal.gone')
      }
      return entries.map((entry) => (entry.id === id ? { ...entry, ...content, updatedAt } : entry))
    })
  }

  async delete(projectKey: string, ids: readonly string[]): Promise<void> {
    await this.#change(projectKey, (entries) => entries.filter(({ id }) => !ids.includes(id)))
  }

  async #change(projectKey: string, change: (entries: StoredEntry[]) => StoredEntry[]): Promise<void> {
    await this.#open(projectKey).change((file) => ({ ...file, entries: change(file.entries) }))
  }

  #open(projectKey: string): StoredFile<z.infer<typeof StoreFile>> {
    if (projectKey.trim() === '') throw new Error('Project memory requires a project key')
    const { dataDir, log } = this.#needs
    const name = createHash('sha256').update(projectKey).digest('hex')
    return new StoredFile(join(dataDir, 'project-memory', `${name}.json`), {
      schema: StoreFile,
      empty: { version: 1, entries: [] },
      onDamage: (damage) => log.error({ ...damage, projectKey }, 'The notes of a project are damaged'),
    })
  }
}

function checkText(text: string): void {
  if (text.length > MAX_TEXT) {
    const message = `A note has at most ${MAX_TEXT} characters.`
    throw localizedError(message, 'memoryRefusal.long', { count: MAX_TEXT })
  }
  if (scanMemorySecrets(text).length > 0) {
    const message = 'This looks like a secret. Agents send what they remember to models, so it is not saved.'
    throw localizedError(message, 'memoryRefusal.secret')
  }
}
