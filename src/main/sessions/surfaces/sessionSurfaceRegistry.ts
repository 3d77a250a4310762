import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import {
  getCurrentProcessIdentity,
  getProcessStartIdentity,
  isProcessOwnerAlive,
} from '@loomdesk/engine-shared/storage'
import { z } from 'zod'
import type { Logger } from '../../platform/index.ts'
import { listFolder, readDurableRecord, readLocked, setAsideIfDamaged, writeDurableRecord } from '../durableRecord.ts'
import { BrowserSurfaces } from './browserSurfaces.ts'
import { EngineSurfaces } from './engineSurfaces.ts'
import { ProjectPreviews } from './projectPreviews.ts'
import { PtySurfaces } from './ptySurfaces.ts'
import { markerFileName, newMarker, sealMarker, SessionMarkers } from './sessionMarkers.ts'
import type { SurfaceContext, SurfaceOwner } from './surfaceOwner.ts'

export interface SessionSurfaceRegistryOptions {
  dataDir: string
  log: Pick<Logger, 'error'>
  hostKind?: 'desktop' | 'headless'
  owner?: SurfaceOwner
  ownerIsAlive?(owner: SurfaceOwner): boolean
  /** Ends a process and all that it has started. */
  terminateProcess(pid: number): void | Promise<void>
  /** Names one run of a process. Nothing for one that does not run. */
  processIdentityForPid?(pid: number): string | undefined
  terminationTimeoutMs?: number
  requestTimeoutMs?: number
}

const contractSchema = z.looseObject({ version: z.literal(1), initializedAt: z.number() })

/**
 * Records which process has opened what for a session, so that no two run its engine, and nothing that a dead process
 * has left survives the session's deletion. What is missing or damaged blocks an operation; it never counts as "nothing".
 */
export class SessionSurfaceRegistry {
  readonly engines: EngineSurfaces
  readonly ptys: PtySurfaces
  readonly browsers: BrowserSurfaces
  readonly previews: ProjectPreviews
  readonly #context: SurfaceContext
  readonly #markers: SessionMarkers
  readonly #contractPath: string
  #isActive = false

  constructor({
    dataDir,
    log,
    hostKind = 'desktop',
    owner = describeThisProcess(),
    ownerIsAlive = isProcessOwnerAlive,
    terminateProcess,
    processIdentityForPid = getProcessStartIdentity,
    terminationTimeoutMs = 2_000,
    requestTimeoutMs = 10_000,
  }: SessionSurfaceRegistryOptions) {
    const folder = join(dataDir, 'session-surfaces')
    this.#contractPath = join(folder, 'contract.json')
    const requireActive = () => this.#requireActive()
    this.#context = { folder, log, hostKind, owner, ownerIsAlive, requestTimeoutMs, requireActive }
    this.#markers = new SessionMarkers(this.#context)
    this.engines = new EngineSurfaces(this.#context, this.#markers)
    this.ptys = new PtySurfaces(this.#context, this.#markers, {
      terminateProcess,
      processIdentityForPid,
      terminationTimeoutMs,
    })
    this.browsers = new BrowserSurfaces(this.#context, this.#markers)
    this.previews = new ProjectPreviews(this.#context)
  }

  /**
   * Call it at each start, before anything else; the registry is active when the call returns. Sessions and projects
   * without a marker are taken for older than the registry, so a desktop has to clean them before they can be deleted
   * for good. The promise tells when their markers are written; nothing needs to wait for it.
   */
  initialize(sessionIds: readonly string[], projectIds: readonly string[] = []): Promise<void> {
    return readLocked(this.#contractPath, () => {
      // A damaged contract says as well as a whole one that there was a start before.
      const isDamaged = setAsideIfDamaged(this.#contractPath, contractSchema, this.#context.log)
      const isFirst = !isDamaged && !this.#hasContract()
      if (isFirst) for (const projectId of projectIds.toSorted()) this.previews.adopt(projectId)
      if (isFirst || isDamaged) writeDurableRecord(this.#contractPath, { version: 1, initializedAt: Date.now() })
      this.#isActive = true
      if (!isFirst && this.#context.hostKind === 'headless') return { adopted: Promise.resolve() }
      const known = new Set(listFolder(this.#context.folder))
      const isMarked = (sessionId: string) => known.has(markerFileName(sessionId))
      const unmarked = sessionIds.filter((sessionId) => !isMarked(sessionId)).toSorted()
      const adopted = this.#markers.adopt(unmarked)
      return { adopted: adopted.then(() => this.#markers.replaceDamaged(sessionIds.filter(isMarked))) }
    }).adopted
  }

  /** Call it before a new session is written to `sessions.json`, so that no session is ever without a marker. */
  registerSession(sessionId: string): void {
    this.#requireActive()
    this.#markers.change(sessionId, (marker) => {
      if (marker?.deleted) throw new Error(`Session ${sessionId} was deleted.`)
      if (marker?.registration === 'legacy') {
        throw new Error(`Session ${sessionId} still requires legacy surface certification.`)
      }
      return marker ?? newMarker(sessionId, 'current')
    })
  }

  /** Closes a session id for ever, once nothing is open for it. */
  finalizeSessionDeletion(sessionId: string): void {
    this.#markers.changeRegistered(sessionId, sealMarker)
  }

  #requireActive(): void {
    this.#isActive ||= this.#hasContract()
    if (!this.#isActive) throw new Error('The session surface registry has not been initialized.')
  }

  #hasContract(): boolean {
    return readDurableRecord(this.#contractPath, 'Session surface contract', contractSchema) !== undefined
  }
}

function describeThisProcess(): SurfaceOwner {
  const processIdentity = getCurrentProcessIdentity()
  if (processIdentity === undefined) {
    throw new Error('Cannot initialize surface ownership without a process identity.')
  }
  return { pid: process.pid, processIdentity, token: randomUUID() }
}
