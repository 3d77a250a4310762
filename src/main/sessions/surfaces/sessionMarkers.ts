import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { assertSafeSessionId } from '@loomdesk/engine-shared'
import { z } from 'zod'
import { readDurableRecord, type RecordSchema, setAsideIfDamaged } from '../durableRecord.ts'
import { changeRecord, newClaim, ownerSchema, registrationSchema, type SurfaceContext } from './surfaceOwner.ts'

// Loose, for a later version may have more to say, and writing must not lose it.
const markerSchema = z.looseObject({
  version: z.literal(1),
  sessionId: z.string(),
  registration: registrationSchema,
  /** Whether it is certain that no other terminals exist than those that stand here; likewise for the others. */
  ptyCertified: z.boolean(),
  browserCertified: z.boolean(),
  engineCertified: z.boolean(),
  /** Holds for ever: nothing may be opened for this id again. */
  deleted: z.boolean(),
  ptys: z.array(
    z.looseObject({
      ptyId: z.string(),
      owner: ownerSchema,
      childPid: z.int().positive().optional(),
      childProcessIdentity: z.string().min(1).optional(),
    }),
  ),
  browsers: z.array(z.looseObject({ owner: ownerSchema, partitions: z.array(z.string()) })),
  engineOwner: ownerSchema.optional(),
  /** What another process wants of the owner: to let go of a session that rests, or to stop it in any case. */
  engineRequest: z.enum(['release', 'stop']).optional(),
  ptyCleanup: ownerSchema.optional(),
  browserCleanup: ownerSchema.optional(),
  engineCleanup: ownerSchema.optional(),
})

/** What is open for a session, and in which process. */
export type SessionMarker = z.infer<typeof markerSchema>

const cleanupFields = { PTY: 'ptyCleanup', browser: 'browserCleanup', engine: 'engineCleanup' } as const
type SurfaceKind = keyof typeof cleanupFields

export interface Cleanup<T> {
  kind: SurfaceKind
  /** Checks whether the cleanup may run, and takes from the marker what the work needs. */
  prepare(marker: SessionMarker): T
  /** Slow, so no lock is held. `change` records what is done already. */
  work(prepared: T, change: (next: (marker: SessionMarker) => SessionMarker) => void): Promise<void>
  /** Records that all is done. */
  finish(marker: SessionMarker): SessionMarker
}

/** The marker files of the sessions. */
export class SessionMarkers {
  readonly #context: SurfaceContext
  /** Sessions that get their "legacy" marker with their first change, or when their turn comes. */
  readonly #unmarked = new Set<string>()

  constructor(context: SurfaceContext) {
    this.#context = context
  }

  /**
   * Gives "legacy" markers to sessions without one. At once they count as marked; the promise tells when the files are
   * written. Thousands take seconds, in which everything else goes on.
   */
  async adopt(sessionIds: readonly string[]): Promise<void> {
    for (const sessionId of sessionIds) this.#unmarked.add(sessionId)
    for (const sessionId of sessionIds) {
      await setImmediate()
      this.change(sessionId, (marker) => marker)
      this.#unmarked.delete(sessionId)
    }
  }

  /**
   * A marker that a power failure has cut would block its session for ever. No process that was alive then has anything
   * open now, so the session gets a "legacy" marker: what may be left is cleaned up before its deletion.
   */
  async replaceDamaged(sessionIds: readonly string[]): Promise<void> {
    for (const sessionId of sessionIds) {
      await setImmediate()
      if (setAsideIfDamaged(this.#pathOf(sessionId), schemaOf(sessionId), this.#context.log))
        await this.adopt([sessionId])
    }
  }

  /** Nothing for a session without a marker file. */
  read(sessionId: string): SessionMarker | undefined {
    return readDurableRecord(this.#pathOf(sessionId), 'Session surface marker', markerSchema)
  }

  change(sessionId: string, change: (marker: SessionMarker | undefined) => SessionMarker | undefined): void {
    changeRecord(this.#pathOf(sessionId), 'Session surface marker', schemaOf(sessionId), (marker) =>
      change(marker ?? (this.#unmarked.has(sessionId) ? newMarker(sessionId, 'legacy') : undefined)),
    )
  }

  changeRegistered(sessionId: string, change: (marker: SessionMarker) => SessionMarker): void {
    this.#context.requireActive()
    this.change(sessionId, (marker) => {
      if (!marker) throw new Error(`Session ${sessionId} has no surface registration.`)
      return change(marker)
    })
  }

  /** Refuses to open anything for a deleted session, and while a cleanup of that kind runs. */
  assertOpen(marker: SessionMarker, kind: SurfaceKind): void {
    if (marker.deleted) throw new Error(`Session ${marker.sessionId} was deleted.`)
    this.assertNoCleanup(marker, kind)
  }

  assertNoCleanup(marker: SessionMarker, kind: SurfaceKind): void {
    const claim = marker[cleanupFields[kind]]
    if (claim && this.#context.ownerIsAlive(claim)) {
      throw new Error(`Session ${marker.sessionId} ${kind} cleanup is already in progress.`)
    }
  }

  /** Does nothing for a deleted session. When it fails, only the claim on the cleanup is taken back. */
  async cleanUp<T>(sessionId: string, { kind, prepare, work, finish }: Cleanup<T>): Promise<void> {
    const field = cleanupFields[kind]
    const claim = newClaim(this.#context)
    let prepared: { value: T } | undefined
    this.#context.requireActive()
    this.change(sessionId, (found) => {
      // The desktop can vouch for a session that nobody has registered.
      if (!found && this.#context.hostKind === 'headless') {
        throw new Error(`Session ${sessionId} has no surface registration.`)
      }
      const marker = found ?? newMarker(sessionId, 'legacy')
      if (marker.deleted) return marker
      this.assertNoCleanup(marker, kind)
      prepared = { value: prepare(marker) }
      return { ...marker, [field]: claim }
    })
    if (!prepared) return

    const change = (next: (marker: SessionMarker) => SessionMarker) =>
      this.changeRegistered(sessionId, (marker) => {
        if (marker[field]?.token !== claim.token) {
          throw new Error(`Session ${sessionId} ${kind} cleanup ownership changed before commit.`)
        }
        return next(marker)
      })
    try {
      await work(prepared.value, change)
      change((marker) => finish({ ...marker, [field]: undefined }))
    } catch (error) {
      this.changeRegistered(sessionId, (marker) =>
        marker[field]?.token === claim.token ? { ...marker, [field]: undefined } : marker,
      )
      throw error
    }
  }

  #pathOf(sessionId: string): string {
    return join(this.#context.folder, markerFileName(sessionId))
  }
}

/** A refined schema would be compiled anew for each session, which takes longer than to read all markers. */
function schemaOf(sessionId: string): RecordSchema<SessionMarker> {
  return {
    safeParse(value) {
      const parsed = markerSchema.safeParse(value)
      return parsed.data && parsed.data.sessionId !== sessionId ? otherSession.safeParse(value) : parsed
    },
  }
}

const otherSession = z.never({ error: 'It is the marker of another session.' })

export function newMarker(sessionId: string, registration: SessionMarker['registration']): SessionMarker {
  const isCertified = registration === 'current'
  return {
    version: 1,
    sessionId,
    registration,
    ptyCertified: isCertified,
    browserCertified: isCertified,
    engineCertified: isCertified,
    deleted: false,
    ptys: [],
    browsers: [],
  }
}

export function markerFileName(sessionId: string): string {
  return `session-${assertSafeSessionId(sessionId)}.json`
}

/** Closes a session id for ever. Only possible once it is certain that nothing is open for it. */
export function sealMarker(marker: SessionMarker): SessionMarker {
  const { sessionId } = marker
  if (marker.deleted) return marker
  if (!marker.ptyCertified || !marker.browserCertified || !marker.engineCertified) {
    throw new Error(`Session ${sessionId} surface cleanup is not certified and cannot be finalized.`)
  }
  const claims = [marker.engineOwner, marker.ptyCleanup, marker.browserCleanup, marker.engineCleanup]
  if (marker.ptys.length > 0 || marker.browsers.length > 0 || claims.some(Boolean)) {
    throw new Error(`Session ${sessionId} still has active surfaces or cleanup claims and cannot be finalized.`)
  }
  return { ...marker, deleted: true }
}
