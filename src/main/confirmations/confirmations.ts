import { join } from 'node:path'
import { StoredFile } from '@loomdesk/engine-shared/storage'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'

/** Something that a project brings and that could act on the person's machine, such as a program. */
const Brought = z.object({
  kind: z.string(),
  /** The folder that the person opened. Its worktrees are the same project. */
  project: z.string(),
  /** Relative to that folder. */
  path: z.string(),
  /** The digest of the content. Any other has to be confirmed anew. */
  sha256: z.string(),
})
export type Brought = z.infer<typeof Brought>

const ConfirmationsFile = z.looseObject({
  /** The newest last. */
  confirmed: z.array(Brought),
})
type ConfirmationsFile = z.infer<typeof ConfirmationsFile>

/** More than anybody confirms in years. */
const MAX_CONFIRMED = 5_000

type Needs = Pick<ServiceBase, 'broadcast' | 'dataDir' | 'log'>

/**
 * Remembers what the person has looked at and confirmed of all that their projects bring. Only a request of the window may
 * lead to `set`: no setting, tool or other device confirms anything.
 */
export class Confirmations {
  readonly #file: StoredFile<ConfirmationsFile>
  readonly #broadcast: Needs['broadcast']

  constructor({ broadcast, dataDir, log }: Needs) {
    // No agent may touch it, whatever the mode.
    this.#file = new StoredFile(join(dataDir, 'confirmations.json'), {
      schema: ConfirmationsFile,
      empty: { version: 1, confirmed: [] },
      mode: 0o600,
      onDamage: (damage) => log.error(damage, 'What was confirmed of projects is damaged'),
    })
    this.#broadcast = broadcast
  }

  has(brought: Brought): boolean {
    return this.#file.read().confirmed.some((one) => isSame(one, brought))
  }

  async set(brought: Brought, isConfirmed: boolean): Promise<void> {
    const { kind, project, path, sha256 } = brought
    await this.#file.change((file) => {
      const others = file.confirmed.filter((one) => !isSame(one, brought))
      const confirmed = isConfirmed ? [...others, { kind, project, path, sha256 }] : others
      return { ...file, confirmed: confirmed.slice(-MAX_CONFIRMED) }
    })
    this.#broadcast({ kind: 'confirmation-changed', payload: { kind } })
  }
}

function isSame(a: Brought, b: Brought): boolean {
  return a.sha256 === b.sha256 && a.kind === b.kind && a.path === b.path && a.project === b.project
}
