/*
 * Keeps a table of housekeeping jobs that can be run by id, and fills it with those that the
 * engine's parts make possible. Registration turns the given parts into hooks, adds a service for
 * each usable hook and reports the remaining ids with a reason. Later, a run looks its id up and
 * hands the context to that service. The engine's own services answer with counts rather than with
 * the items they went through.
 */
import { isFilled, type ScheduleOwner } from '@loomdesk/engine-shared'
import type { ArtifactRetention } from '../artifacts/index.ts'
import type { CronRunRecord } from './cronRecords.ts'
import { SchedulerTargetError } from './schedulerTarget.ts'

interface MaintenanceContext {
  owner?: ScheduleOwner | undefined
  run: CronRunRecord
  /** Nobody is in front of the application. */
  headless: boolean
}

type MaintenanceData = Record<string, unknown>
type Maintain = (context: MaintenanceContext) => Promise<MaintenanceData>

interface MaintenanceService {
  id: string
  execute: Maintain
}

/** The maintenance services of this process, by their ids. */
export class MaintenanceServiceRegistry {
  readonly #services = new Map<string, MaintenanceService>()

  register(service: MaintenanceService): void {
    // The trimmed id becomes the key, while lookups compare the id as given. A service registered
    // as " x " is therefore found under "x" only.
    const id = isFilled(service.id) ? service.id.trim() : ''
    // The types already demand a function. Checking at run time makes an untyped caller fail here,
    // not when the job first runs.
    if (id === '' || typeof service.execute !== 'function') {
      const message = 'Maintenance service id and execute method are required.'
      throw new SchedulerTargetError('invalid-maintenance-service', message)
    }
    // A second service under the same id is refused, not swapped in, so registering the engine's
    // services twice on one registry throws at the first id already there.
    if (this.has(id)) {
      throw new SchedulerTargetError('duplicate-maintenance-service', `Maintenance service already registered: ${id}.`)
    }
    this.#services.set(id, service)
  }

  has(id: string): boolean {
    return this.#services.has(id)
  }

  async execute(id: string, context: MaintenanceContext): Promise<MaintenanceData> {
    const service = this.#services.get(id)
    if (!service) {
      throw new SchedulerTargetError('unknown-maintenance-service', `Maintenance service is not registered: ${id}.`)
    }
    // Called as a method, so a service may rely on its own `this`. Whatever it rejects with
    // reaches the caller unchanged.
    return service.execute(context)
  }
}

/** Under these ids, automations find what the engine keeps in order. */
const MEMORY_MAINTENANCE_SERVICE_IDS = {
  proposals: 'memory.proposals.expire',
  consolidation: 'memory.team.consolidate',
  staleReferences: 'memory.team.stale-references',
  cleanupArtifacts: 'artifacts.cleanup',
  cleanupLogs: 'background-outputs.cleanup',
} as const

type MaintenanceKey = keyof typeof MEMORY_MAINTENANCE_SERVICE_IDS

/** Why a service is missing. */
const MAINTENANCE_SERVICE_GAPS: Record<MaintenanceKey, string> = {
  proposals: 'This process has no memory proposals.',
  consolidation: 'This process has no team memory.',
  staleReferences: 'This process has no team memory, or cannot look into its code.',
  cleanupArtifacts: 'This process keeps no artifacts of tools.',
  cleanupLogs: 'This process runs no background jobs.',
}

interface TeamReview {
  active: number
  superseded: number
  conflicts: readonly unknown[]
  stale: readonly unknown[]
}

/** What there is to keep in order. Whatever is missing has no service. */
interface EngineServices {
  memoryProposals?: { expire(options: { actor: 'scheduler' }): Promise<readonly unknown[]> }
  teamMemory?: {
    /** With the code, it also finds what speaks of files that are gone. */
    review(owner: ScheduleOwner | undefined, options: { withCode: boolean }): Promise<TeamReview>
    canReadCode: boolean
  }
  toolArtifacts?: {
    store: { purge(sessionId: string, boundary: ArtifactRetention): Promise<number> }
    listSessions(): readonly string[]
    boundary: ArtifactRetention
  }
  backgroundOutputs?: {
    cleanup(): { inspected: number; evicted: readonly unknown[]; bytesBefore: number; bytesAfter: number }
  }
}

/** Registers what there is, and says of the rest why it is missing. */
export function registerEngineMaintenanceServices(registry: MaintenanceServiceRegistry, services: EngineServices) {
  // The ids that come back are what `missing` is worked out from. Given only a team memory that
  // cannot read code, `registered` holds memory.team.consolidate and `missing` the other four ids.
  const registered = registerMemoryMaintenanceServices(registry, createHooks(services))
  const missing = listKeys()
    .filter((key) => !registered.includes(MEMORY_MAINTENANCE_SERVICE_IDS[key]))
    .map((key) => ({ id: MEMORY_MAINTENANCE_SERVICE_IDS[key], reason: MAINTENANCE_SERVICE_GAPS[key] }))
  return { registered, missing }
}

/** Answers the ids of those that it has registered. */
function registerMemoryMaintenanceServices(
  registry: MaintenanceServiceRegistry,
  hooks: Partial<Record<MaintenanceKey, Maintain | false | undefined>>,
): string[] {
  return listKeys().flatMap((key) => {
    const execute = hooks[key]
    // A part that is absent leaves undefined, and a team memory without access to code leaves
    // false. Both add nothing to the answer.
    if (!execute) return []
    const id = MEMORY_MAINTENANCE_SERVICE_IDS[key]
    registry.register({ id, execute })
    return id
  })
}

/**
 * Builds closures only: no part does any work until its service is executed. `canReadCode` is the
 * exception, read once here, so a later change to it neither adds nor removes a service.
 */
function createHooks({ memoryProposals, teamMemory, toolArtifacts, backgroundOutputs }: EngineServices) {
  return {
    proposals:
      memoryProposals && (async () => ({ expired: (await memoryProposals.expire({ actor: 'scheduler' })).length })),
    consolidation:
      teamMemory &&
      (async ({ owner }: MaintenanceContext) => {
        // Stale references are not looked for here. The hook below asks for the review with the
        // code and reports nothing else of it.
        const { active, superseded, conflicts } = await teamMemory.review(owner, { withCode: false })
        return { active, superseded, conflicts: conflicts.length }
      }),
    staleReferences:
      teamMemory?.canReadCode &&
      (async ({ owner }: MaintenanceContext) => ({
        stale: (await teamMemory.review(owner, { withCode: true })).stale.length,
      })),
    cleanupArtifacts:
      toolArtifacts &&
      (async () => {
        // `listSessions` is called apart from its object, so it must not depend on `this`; `purge`
        // is still called on its store.
        const { store, boundary, listSessions } = toolArtifacts
        let removed = 0
        // One session after another, because `removed += await` reads the total before it waits,
        // and parallel purges would overwrite each other's sums. If one purge fails, the later
        // sessions are left alone and the count is lost, but earlier purges stand.
        for (const sessionId of listSessions()) removed += await store.purge(sessionId, boundary)
        return { removed, boundary }
      }),
    cleanupLogs:
      backgroundOutputs &&
      (async () => {
        const { inspected, evicted, bytesBefore, bytesAfter } = backgroundOutputs.cleanup()
        // Never negative: 500 bytes before and 800 after give 0, not -300.
        return { inspected, evicted: evicted.length, bytesFreed: Math.max(0, bytesBefore - bytesAfter) }
      }),
  }
}

function listKeys(): MaintenanceKey[] {
  return Object.keys(MEMORY_MAINTENANCE_SERVICE_IDS) as MaintenanceKey[]
}
