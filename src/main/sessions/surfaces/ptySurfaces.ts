/*
 * Records each terminal in the marker of its session in two steps, before its process starts and
 * once its process id is known, and ends from that record what is left running. The cleanup first
 * checks every entry, then ends the processes one after another, and empties the list only when
 * all are gone. If one of them survives, the entries stay for another attempt.
 */
import { setTimeout as delay } from 'node:timers/promises'
import type { SessionMarker, SessionMarkers } from './sessionMarkers.ts'
import { isOwnedByOther, type SurfaceContext } from './surfaceOwner.ts'

/**
 * A process id alone does not tell one process from a later one with the same id; the identity
 * does. It is undefined when no process can be identified.
 */
interface ChildProcesses {
  processIdentityForPid(pid: number): string | undefined
  terminateProcess(pid: number): void | Promise<void>
  terminationTimeoutMs: number
}

type PtyEntry = SessionMarker['ptys'][number]

const TERMINATION_POLL_MS = 25

/** Remembers the terminals of a session, so that its deletion also ends those that a crash has left running. */
export class PtySurfaces {
  readonly #context: SurfaceContext
  readonly #markers: SessionMarkers
  readonly #children: ChildProcesses

  constructor(context: SurfaceContext, markers: SessionMarkers, children: ChildProcesses) {
    this.#context = context
    this.#markers = markers
    this.#children = children
  }

  /** Call it before the terminal's process is started. */
  registerPtyStart(sessionId: string, ptyId: string): void {
    const { owner } = this.#context
    this.#markers.changeRegistered(sessionId, (marker) => {
      this.#markers.assertOpen(marker, 'PTY')
      // An entry with the same id is replaced, whoever owned it. The new one has no `childPid`, so
      // a cleanup refuses to pass over it until it is activated or released.
      const others = marker.ptys.filter((pty) => pty.ptyId !== ptyId)
      return { ...marker, ptys: [...others, { ptyId, owner }], ptyCleanup: undefined }
    })
  }

  /** Call it once the process runs. */
  activatePty(sessionId: string, ptyId: string, childPid: number): void {
    const childProcessIdentity = this.#children.processIdentityForPid(childPid)
    // Without an identity a later cleanup could not tell this process from a stranger with the
    // same id.
    if (childProcessIdentity === undefined) throw new Error(`Cannot identify PTY child process ${childPid}.`)
    this.#markers.change(sessionId, (marker) => {
      if (!marker) throw new Error(`PTY ${ptyId} has no durable ownership marker.`)
      this.#markers.assertOpen(marker, 'PTY')
      // The entry must still be that of this process, for another one may have registered the same
      // id since.
      const own = marker.ptys.find((pty) => this.#isOwn(pty, ptyId))
      if (!own) throw new Error(`PTY ${ptyId} ownership changed before activation.`)
      const active = { ...own, childPid, childProcessIdentity }
      return { ...marker, ptys: marker.ptys.map((pty) => (pty === own ? active : pty)) }
    })
  }

  releasePty(sessionId: string, ptyId: string): void {
    this.#markers.changeRegistered(sessionId, (marker) => ({
      ...marker,
      ptys: marker.ptys.filter((pty) => !this.#isOwn(pty, ptyId)),
    }))
  }

  /** Ends every terminal of the session, but none of another process that runs: that one has to close its own. */
  cleanupPtys(sessionId: string): Promise<void> {
    return this.#markers.cleanUp(sessionId, {
      kind: 'PTY',
      prepare: (marker) => {
        // Without certification there may be terminals that the marker does not list. A headless
        // host has to refuse, while a desktop goes on and certifies the session at the end.
        if (!marker.ptyCertified && this.#context.hostKind === 'headless') {
          throw new Error(`Session ${sessionId} needs desktop PTY cleanup.`)
        }
        // All entries are checked before the first process is ended, so a refusal leaves every
        // terminal running.
        for (const pty of marker.ptys) this.#refuseUnreachable(sessionId, pty)
        return marker.ptys
      },
      work: async (ptys) => {
        for (const pty of ptys) await this.#endChild(pty)
      },
      finish: (marker) => ({ ...marker, ptys: [], ptyCertified: true }),
    })
  }

  #refuseUnreachable(sessionId: string, { ptyId, owner, childPid }: PtyEntry): void {
    if (isOwnedByOther(this.#context, owner)) {
      throw new Error(`PTY ${ptyId} of session ${sessionId} is owned by live process ${owner.pid}.`)
    }
    // The terminal's process may be running all the same.
    if (childPid === undefined) throw new Error(`PTY ${ptyId} of session ${sessionId} has incomplete ownership.`)
  }

  async #endChild({ childPid, childProcessIdentity }: PtyEntry): Promise<void> {
    // Cannot happen after `prepare`, which refuses such entries; it narrows the type.
    if (childPid === undefined) return
    // The process id may belong to somebody else by now.
    const isRunning = () => this.#children.processIdentityForPid(childPid) === childProcessIdentity
    if (!isRunning()) return
    await this.#children.terminateProcess(childPid)
    // A monotonic clock, so that setting the system time neither shortens nor prolongs the wait.
    // With a timeout of 0, a process that still runs right after `terminateProcess` fails at once.
    const deadline = performance.now() + this.#children.terminationTimeoutMs
    while (isRunning()) {
      if (performance.now() >= deadline) throw new Error(`PTY process ${childPid} survived termination.`)
      await delay(TERMINATION_POLL_MS)
    }
  }

  #isOwn(pty: PtyEntry, ptyId: string): boolean {
    return pty.ptyId === ptyId && pty.owner.token === this.#context.owner.token
  }
}
