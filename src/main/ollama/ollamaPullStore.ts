import { join } from 'node:path'
import { isRecord } from '@loomdesk/engine-shared'
import { StoredFile } from '@loomdesk/engine-shared/storage'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'
import { type CleanupClaim, cleanupClaimSchema, endClaim, isAbandoned, takeClaim } from '../sessions/index.ts'

export interface PullReference {
  providerId: string
  model: string
}

const PullEntry = z.looseObject({
  providerId: z.string().min(1),
  model: z.string().min(1),
  /** The process that has the server download it. */
  owner: cleanupClaimSchema.optional().catch(undefined),
})

const PullsFile = z.looseObject({
  pulls: z.unknown().transform((stored) => {
    const entries: unknown[] = Array.isArray(stored) ? stored.filter(isRecord) : []
    return entries.flatMap((entry) => PullEntry.safeParse(entry).data ?? [])
  }),
})

export type OllamaPullStore = ReturnType<typeof createOllamaPullStore>

/**
 * The downloads that are under way, in `ollama-pulls.json`, so that the next start goes on with them. Several processes may
 * have some, and each one belongs to a single process.
 */
export function createOllamaPullStore({ dataDir, log }: Pick<ServiceBase, 'dataDir' | 'log'>) {
  let owner: CleanupClaim | undefined
  /** Most people never download a model, and on some systems it takes a while to find out who one is. */
  const getOwner = () => (owner ??= takeClaim())
  const file = new StoredFile(join(dataDir, 'ollama-pulls.json'), {
    schema: PullsFile,
    empty: { version: 1, pulls: [] },
    onDamage: (damage) => log.error(damage, 'The list of downloads is damaged'),
  })
  const isOwn = (entry: z.output<typeof PullEntry>) => owner !== undefined && entry.owner?.token === owner.token
  const isOfOther = (entry: z.output<typeof PullEntry>) => !isOwn(entry) && !!entry.owner && !isAbandoned(entry.owner)
  return {
    read: (): PullReference[] => file.read().pulls.map(({ providerId, model }) => ({ providerId, model })),
    /** Replaces those of this process. */
    async write(pulls: readonly PullReference[]): Promise<void> {
      const own = pulls.map(({ providerId, model }) => ({ providerId, model, owner: getOwner() }))
      await file.change((stored) => ({
        ...stored,
        pulls: [...stored.pulls.filter((entry) => !isOwn(entry)), ...own],
      }))
    },
    /** Answers whether the download belongs to this process now, and not to another one that runs. */
    async take({ providerId, model }: PullReference): Promise<boolean> {
      let isTaken = false
      await file.change((stored) => {
        const isSame = (entry: PullReference) => entry.providerId === providerId && entry.model === model
        isTaken = !stored.pulls.some((entry) => isSame(entry) && isOfOther(entry))
        if (!isTaken) return stored
        return {
          ...stored,
          pulls: [...stored.pulls.filter((entry) => !isSame(entry)), { providerId, model, owner: getOwner() }],
        }
      })
      return isTaken
    },
    /** Takes over what no process looks after any more. */
    async takeAbandoned(): Promise<PullReference[]> {
      const taken: PullReference[] = []
      if (file.read().pulls.every((entry) => isOfOther(entry))) return taken
      await file.change((stored) => ({
        ...stored,
        pulls: stored.pulls.map((entry) => {
          if (isOwn(entry) || isOfOther(entry)) return entry
          taken.push(entry)
          return { ...entry, owner: getOwner() }
        }),
      }))
      return taken.map(({ providerId, model }) => ({ providerId, model }))
    },
    /** Leaves what is stored to the next start. */
    close(): void {
      if (owner) endClaim(owner)
    },
  }
}
