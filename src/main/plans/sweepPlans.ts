import { join } from 'node:path'
import { StoredFile } from '@loomdesk/engine-shared/storage'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'
import type { PlanStore } from './planStore.ts'

interface Needs extends Pick<ServiceBase, 'dataDir' | 'log' | 'now'> {
  store: PlanStore
  /** The plans of all sessions and projects that this computer knows. Fails when it cannot tell. */
  listLivePlans(): readonly string[]
}

/** A project that the account service does not find today may be there tomorrow, and nobody else has the notes of its plans. */
const GRACE_MS = 30 * 24 * 60 * 60 * 1000

const LostPlansSchema = z.object({ plans: z.array(z.object({ key: z.string(), since: z.number() })) })

/** Removes plans that belong to nothing any more, once that has been so for a month. */
export async function sweepPlans({ dataDir, log, now, store, listLivePlans }: Needs): Promise<void> {
  // What begins after this is not swept, whether or not its session is stored yet.
  const keys = store.listPlans()
  const live = new Set(listLivePlans())
  if (live.size === 0) return
  const file = new StoredFile(join(dataDir, 'lost-plans.json'), { schema: LostPlansSchema, empty: { plans: [] } })
  const known = new Map(file.read().plans.map(({ key, since }) => [key, since]))
  const lost = keys.filter((key) => !live.has(key)).map((key) => ({ key, since: known.get(key) ?? now() }))
  const expired = lost.filter(({ since }) => now() - since >= GRACE_MS)
  for (const { key } of expired) await store.deletePlan(key)
  if (expired.length > 0) log.info({ planIds: expired.map(({ key }) => key) }, 'Plans without an owner were removed')
  await file.change(() => ({ plans: lost.filter((plan) => !expired.includes(plan)) }))
}
