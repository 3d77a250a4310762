import { setTimeout as sleep } from 'node:timers/promises'
import { mayHaveRepository } from '@loomdesk/engine-core/git'
import type { SessionListEntry, SessionSummary, WorkspaceState } from '@loomdesk/ipc/areas/session'
import type { ServiceBase } from '../service/index.ts'
import { isClean } from './gitStatus.ts'

/** How long a list of sessions waits for git. */
const MAX_WAIT_MS = 100

/** How many folders are read at once. Git reads them whole, and a person may have sessions in dozens of them. */
const MAX_READINGS = 4

/**
 * When the first folders are read. Each start of git holds the process up for some milliseconds, and before that the
 * window asks its first questions.
 */
const FIRST_READING_AFTER_MS = 500

interface Needs extends Pick<ServiceBase, 'broadcast'> {
  listSessions(): readonly Place[]
}

type Place = Pick<SessionSummary, 'environmentId' | 'id' | 'workspaceRoot'>

/** Knows in which folders of sessions something is not committed. */
export class WorkspaceStates {
  readonly #needs: Needs
  readonly #known = new Map<string, WorkspaceState>()
  readonly #readings = new Map<string, Promise<void>>()
  /** The folders that may have changed since their reading began. */
  readonly #outdated = new Set<string>()
  readonly #waiting: (() => void)[] = []
  #running = 0

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Adds what is known soon. The rest follows in events. */
  async mark(sessions: readonly SessionSummary[]): Promise<SessionListEntry[]> {
    const folders = new Set(sessions.filter(isHere).map(({ workspaceRoot }) => workspaceRoot))
    const read = () => Promise.all([...folders].map((folder) => this.#readOnce(folder)))
    if (this.#known.size === 0) setTimeout(read, FIRST_READING_AFTER_MS).unref()
    else await Promise.race([read(), sleep(MAX_WAIT_MS)])
    return sessions.map((session) => {
      const workspaceState = isHere(session) ? this.#known.get(session.workspaceRoot) : undefined
      return workspaceState ? { ...session, workspaceState } : session
    })
  }

  /** Reads a folder that may have changed, and tells of it when it has. */
  refresh(folder: string): Promise<void> {
    if (this.#readings.has(folder)) this.#outdated.add(folder)
    return this.#readOnce(folder)
  }

  #readOnce(folder: string): Promise<void> {
    const reading = this.#readings.get(folder) ?? this.#read(folder)
    this.#readings.set(folder, reading)
    return reading
  }

  async #read(folder: string): Promise<void> {
    if (this.#running >= MAX_READINGS) await new Promise<void>((resolve) => this.#waiting.push(resolve))
    this.#running++
    let workspaceState = await readState(folder)
    while (this.#outdated.delete(folder)) workspaceState = await readState(folder)
    this.#readings.delete(folder)
    this.#running--
    this.#waiting.shift()?.()
    if (this.#known.get(folder) === workspaceState) return
    this.#known.set(folder, workspaceState)
    const { broadcast, listSessions } = this.#needs
    for (const session of listSessions()) {
      if (!isHere(session) || session.workspaceRoot !== folder) continue
      broadcast({ kind: 'workspace-state', sessionId: session.id, payload: { workspaceState } })
    }
  }
}

/**
 * Reads the state of a folder. Each turn of an agent asks for it, also outside of repositories, where git would only
 * say that there is none.
 */
async function readState(folder: string): Promise<WorkspaceState> {
  if (!mayHaveRepository(folder)) return 'unavailable'
  try {
    return (await isClean(folder)) ? 'clean' : 'dirty'
  } catch {
    return 'unavailable'
  }
}

const isHere = ({ environmentId }: Place) => environmentId === 'local'
