import { formatError } from '@loomdesk/engine-shared'
import type { MemoryEntryKind, ProjectMemoryEntry } from '@loomdesk/ipc/areas/memory'
import type { ServiceBase } from '../service/index.ts'
import type { MemoryFolders } from './memoryFolders.ts'
import { markAsMigrated, migrateProjectMemoryEntries, readMigrationTime } from './noteMigration.ts'
import { ProjectMemoryStore } from './projectMemoryStore.ts'

/** How many characters of notes a model is sent. */
const PROMPT_LIMIT = 8000

/** The session whose project is meant. Without an id it is the project itself. */
export interface ProjectSession {
  id?: string
  projectPath: string
  projectId?: string
}

/** A session, as far as the memory needs to know it. */
export interface RememberingSession extends ProjectSession {
  id: string
  /** The project, or a copy of it. */
  workspaceRoot?: string
  archived: boolean
  providerId?: string
  modelId?: string
}

interface Needs extends Pick<ServiceBase, 'dataDir' | 'log' | 'now'> {
  folders: MemoryFolders
}

/** The notes of the projects: what people want every agent there to know. */
export class ProjectNotes {
  readonly store: ProjectMemoryStore
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
    this.store = new ProjectMemoryStore(needs)
  }

  /** Lists the notes without those that have become files of the memory. */
  async list(session: ProjectSession): Promise<ProjectMemoryEntry[]> {
    const projectKey = toProjectKey(session)
    const notes = this.store.list(projectKey)
    const memoryDir = this.#needs.folders.resolveSessionMemoryDir(session.projectPath)
    const migratedAt = notes.length > 0 && memoryDir ? await readMigrationTime(memoryDir, projectKey) : undefined
    return notes
      .filter(({ createdAt }) => migratedAt === undefined || createdAt > migratedAt)
      .map(({ id, kind, text, createdAt, updatedAt }) => ({ id, kind, text, createdAt, updatedAt }))
  }

  async create(
    session: ProjectSession,
    content: { kind: MemoryEntryKind; text: string },
    sourceMessageId?: string,
  ): Promise<ProjectMemoryEntry> {
    const projectKey = toProjectKey(session)
    const memoryDir = this.#needs.folders.resolveSessionMemoryDir(session.projectPath)
    // Nothing here is of an older version, so nothing becomes a file at the next start.
    if (memoryDir && this.store.list(projectKey).length === 0) await markAsMigrated(memoryDir, projectKey, 0)
    return this.store.create(projectKey, content, { sourceSessionId: session.id, sourceMessageId })
  }

  /** The text that agents get. Of more notes than fit, the newest count. */
  async readEntries(session: ProjectSession): Promise<string> {
    const lines: string[] = []
    let length = 0
    for (const { kind, text } of (await this.list(session)).toReversed()) {
      const line = `- ${kind}: ${text}`
      length += line.length + 1
      if (length > PROMPT_LIMIT) break
      lines.unshift(line)
    }
    return lines.join('\n')
  }

  /** Makes files of what older versions have noted. What fails stays as it is, and is tried again at the next start. */
  async migrateLegacyProjectMemory(sessions: readonly ProjectSession[]): Promise<void> {
    const { folders, log, now } = this.#needs
    const byProject = new Map(sessions.toReversed().map((session) => [toProjectKey(session), session]))
    for (const [projectKey, { projectPath }] of byProject) {
      const memoryDir = folders.resolveSessionMemoryDir(projectPath)
      if (memoryDir === undefined) continue
      try {
        const notes = this.store.list(projectKey)
        const counts = await migrateProjectMemoryEntries({ memoryDir, projectKey, notes, now: now() })
        if (counts.migrated + counts.skipped > 0) log.info({ projectKey, ...counts }, 'migrated legacy project memory')
      } catch (error) {
        log.warn({ projectKey, reason: formatError(error) }, 'legacy project memory migration deferred')
      }
    }
  }
}

export function toProjectKey({ projectId, projectPath }: ProjectSession): string {
  return projectId ?? projectPath
}
