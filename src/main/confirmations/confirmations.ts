import { join } from 'node:path'
import { isRecord } from '@loomdesk/engine-shared'
import { readJsonFile, withFileLock, writeJsonAtomic } from '@loomdesk/engine-shared/storage'
import type { ServiceBase } from '../service/index.ts'

/** Something that a project brings and that could act on the person's machine, such as a program. */
export interface Brought {
  kind: string
  /** The folder that the person opened. Its worktrees are the same project. */
  project: string
  /** Relative to that folder. */
  path: string
  /** Of the content: any other has to be confirmed anew. */
  sha256: string
}

interface ConfirmationsFile {
  version: 1
  /** The newest last. */
  confirmed: Brought[]
}

/** More than anybody confirms in years. */
const MAX_CONFIRMED = 5_000

type Needs = Pick<ServiceBase, 'broadcast' | 'dataDir' | 'log'>

/**
 * Remembers what the person has looked at and confirmed of all that their projects bring. Only a request of the window may
 * lead to `set`: no setting, tool or other device confirms anything.
 */
export class Confirmations {
  readonly #path: string
  readonly #needs: Needs

  constructor(needs: Needs) {
    // No agent may touch it, whatever the mode.
    this.#path = join(needs.dataDir, 'confirmations.json')
    this.#needs = needs
  }

  has(brought: Brought): boolean {
    return this.#read().confirmed.some((one) => isSame(one, brought))
  }

  async set(brought: Brought, isConfirmed: boolean): Promise<void> {
    const { kind, project, path, sha256 } = brought
    await withFileLock(this.#path, () => {
      const others = this.#read().confirmed.filter((one) => !isSame(one, brought))
      const confirmed = isConfirmed ? [...others, { kind, project, path, sha256 }] : others
      const file: ConfirmationsFile = { version: 1, confirmed: confirmed.slice(-MAX_CONFIRMED) }
      writeJsonAtomic(this.#path, file, 2, { mode: 0o600 })
    })
    this.#needs.broadcast({ kind: 'confirmation-changed', payload: { kind } })
  }

  #read(): ConfirmationsFile {
    return readJsonFile<ConfirmationsFile>(this.#path, {
      fallback: { version: 1, confirmed: [] },
      validate: isConfirmationsFile,
      onCorrupt: (corruption) =>
        this.#needs.log.error(corruption, 'What was confirmed of projects is unreadable, and has to be confirmed anew'),
    })
  }
}

function isSame(a: Brought, b: Brought): boolean {
  return a.sha256 === b.sha256 && a.kind === b.kind && a.path === b.path && a.project === b.project
}

function isConfirmationsFile(value: unknown): value is ConfirmationsFile {
  return isRecord(value) && Array.isArray(value.confirmed) && value.confirmed.every(isRecord)
}
