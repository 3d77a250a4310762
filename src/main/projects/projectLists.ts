/*
 * Asks the account service for an organization's projects and falls back on a stored copy when the
 * service gives no answer. One file per organization holds the latest list and the accounts that
 * have read it, and only these get the copy. A success rewrites the file and adds the account,
 * while a refusal takes the account out. A failure without a usable copy is returned as it came.
 */
import { createHash } from 'node:crypto'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { readJsonPreservingCorrupt, writeJsonAtomic } from '@loomdesk/engine-shared/storage'
import { type ProjectResult, ProjectSummarySchema, type ProjectSummary } from '@loomdesk/ipc/areas/project'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'
import {
  addReader,
  type CopyReaders,
  CopyReadersSchema,
  isClosed,
  isReader,
  isUnanswered,
  tryToWriteCopy,
} from './copyReaders.ts'
import type { ProjectService } from './projectService.ts'

interface Needs extends Pick<ServiceBase, 'dataDir' | 'log'> {
  service: Pick<ProjectService, 'list'>
  resolveAccountId(): string | undefined
}

const ListSchema = z.object({ projects: z.array(ProjectSummarySchema), readers: CopyReadersSchema })

/** Reads the projects of organizations, from copies while the account service cannot be reached. */
export class ProjectLists {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async read(organizationId: string): Promise<ProjectResult<{ projects: ProjectSummary[] }>> {
    // Somebody else may have signed in by the time of the answer.
    const accountId = this.#needs.resolveAccountId()
    const answer = await this.#needs.service.list(organizationId)
    const path = this.#getPath(organizationId)
    // The new list replaces the old one, but the readers of the old one stay.
    if (answer.ok) {
      const { projects } = answer
      tryToWriteCopy(this.#needs.log, path, () => ({
        projects,
        readers: addReader(readList(path)?.readers ?? [], accountId),
      }))
      return answer
    }
    const stored = readList(path)
    if (stored && isClosed(answer.error)) removeReader(path, stored, accountId)
    const isKnown = stored && isUnanswered(answer.error) && isReader(stored.readers, accountId)
    return isKnown ? { ok: true, projects: stored.projects } : answer
  }

  /**
   * An id such as '../org' becomes 32 hex digits and '.json', without a slash, so the path stays
   * in the folder.
   */
  #getPath(organizationId: string): string {
    // Whatever the service calls an organization, it names one file of this folder.
    const name = createHash('sha256').update(organizationId).digest('hex').slice(0, 32)
    return join(this.#needs.dataDir, 'project-lists', `${name}.json`)
  }
}

type List = z.output<typeof ListSchema>

/**
 * A file that is absent, damaged or at odds with the schema counts as no copy, and the next
 * success starts its readers afresh.
 */
function readList(path: string): List | undefined {
  const reading = readJsonPreservingCorrupt(path)
  return ListSchema.safeParse(reading.state === 'read' ? reading.value : undefined).data
}

/**
 * With the readers ana and bea, a refusal of ana leaves the file to bea. With ana alone, nobody
 * could use the copy any more, so the file is deleted.
 */
function removeReader(path: string, list: List, accountId: string | undefined): void {
  const readers: CopyReaders = list.readers.filter((reader) => reader !== accountId)
  if (readers.length === 0) rmSync(path, { force: true })
  else writeJsonAtomic(path, { ...list, readers })
}
