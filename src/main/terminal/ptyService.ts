import { type ChildProcess, fork } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { listProcessTree } from '@loomdesk/engine-core/shell'
import { locateProgram } from '@loomdesk/engine-shared'
import type { OpenTerminal } from '@loomdesk/ipc/areas/pty'
import type { ServiceBase } from '../service/index.ts'
import { endShell } from './endShell.ts'
import type { PtyReport, PtyRequest, PtyStart } from './pty.process.ts'

/** Remembers on the disk what runs for a session, for the case that this process dies. */
export interface PtyRegistry {
  registerPtyStart(sessionId: string, ptyId: string): void
  activatePty(sessionId: string, ptyId: string, childPid: number): void
  releasePty(sessionId: string, ptyId: string): void
}

interface Needs extends Pick<ServiceBase, 'broadcast' | 'log'> {
  registry: PtyRegistry
}

/** Runs programs in pseudo-terminals. What the page says to one that has ended meanwhile is ignored. */
export class PtyService {
  readonly #needs: Needs
  readonly #terminals = new Map<string, Terminal>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** The program ends with the session. Nothing is lost that it writes before the page knows its id. */
  async spawn(sessionId: string, env: NodeJS.ProcessEnv, start: PtyStart): Promise<{ ptyId: string }> {
    const ptyId = randomUUID()
    const onGone = () => this.#terminals.delete(ptyId)
    const terminal = new Terminal({ ...this.#needs, sessionId, ptyId, env, onGone })
    this.#terminals.set(ptyId, terminal)
    await terminal.start(start)
    return { ptyId }
  }

  send(ptyId: string, ...request: PtyRequest): void {
    this.#terminals.get(ptyId)?.send(...request)
  }

  /** Call it when the page is gone. The programs go on, and the next page gets their last output. */
  release(): void {
    for (const terminal of this.#terminals.values()) terminal.send('release')
  }

  /** The terminals in the order in which they were opened, also of programs that have ended while there was no page. */
  listOpen(): OpenTerminal[] {
    return [...this.#terminals].map(([ptyId, { sessionId, program }]) => ({ ptyId, sessionId, program }))
  }

  /** What runs besides the shells, by the name of the program in front. */
  listRunning(sessionId: string): string[] {
    const terminals = [...this.#terminals.values()].filter((terminal) => terminal.sessionId === sessionId)
    return terminals.flatMap((terminal) => terminal.findRunning() ?? [])
  }

  /** Ends a terminal. This and the next two functions resolve when nothing of it runs any more. */
  async kill(ptyId: string): Promise<void> {
    await this.#terminals.get(ptyId)?.close()
  }

  killSession(sessionId: string): Promise<void> {
    return this.#closeAll((terminal) => terminal.sessionId === sessionId)
  }

  killAll(): Promise<void> {
    return this.#closeAll(() => true)
  }

  async #closeAll(matches: (terminal: Terminal) => boolean): Promise<void> {
    await Promise.all([...this.#terminals.values()].filter(matches).map((terminal) => terminal.close()))
  }
}

interface TerminalNeeds extends Needs {
  sessionId: string
  ptyId: string
  env: NodeJS.ProcessEnv
  /** Called when the terminal is over, after its last event. */
  onGone(): void
}

class Terminal {
  readonly sessionId: string
  readonly #needs: TerminalNeeds
  readonly #host: ChildProcess
  readonly #ready = Promise.withResolvers<void>()
  /** Resolves with the process id of the program. */
  readonly #started = Promise.withResolvers<number>()
  readonly #ended = Promise.withResolvers<void>()
  /** Stands for a failure until the host reports the program's own code. */
  #exitCode = 1
  #isReleased = false
  #isOver = false
  #pid: number | undefined
  /** The name of the program in the foreground. */
  program = ''
  #closing: Promise<void> | undefined

  constructor(needs: TerminalNeeds) {
    this.#needs = needs
    this.sessionId = needs.sessionId
    this.#host = fork(locateProgram('pty', import.meta.url), {
      env: needs.env,
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    })
    this.#host.on('message', (report: PtyReport) => this.#receive(report))
    this.#host.on('error', (error) => this.#finish(error))
    this.#host.on('disconnect', () => this.#finish(new Error('The process of the terminal has ended.')))
    // Only the caller that starts the terminal gets a failure.
    for (const { promise } of [this.#ready, this.#started]) promise.catch(() => {})
  }

  async start(start: PtyStart): Promise<void> {
    const { registry, sessionId, ptyId } = this.#needs
    try {
      await this.#ready.promise
      registry.registerPtyStart(sessionId, ptyId)
      this.send('start', start)
      registry.activatePty(sessionId, ptyId, await this.#started.promise)
    } catch (error) {
      this.#host.kill()
      throw error
    }
  }

  send(...request: PtyRequest): void {
    if (this.#host.connected) this.#host.send(request)
  }

  /** The program in front, unless the shell is all that runs. On Windows nobody can tell, so something may. */
  findRunning(): string | undefined {
    const isAlone = this.#pid === undefined || this.#isReleased || listProcessTree(this.#pid).length === 1
    return isAlone ? undefined : this.program
  }

  close(): Promise<void> {
    this.#closing ??= this.#close().finally(() => (this.#closing = undefined))
    return this.#closing
  }

  async #close(): Promise<void> {
    const pid = await this.#started.promise.catch(() => undefined)
    if (pid === undefined) return
    // A page that is gone will not ask for its last words.
    this.send('proceed')
    await endShell({ pid, hangUp: () => this.send('hangUp'), ended: this.#ended.promise })
  }

  #receive(report: PtyReport): void {
    const { broadcast, sessionId, ptyId } = this.#needs
    switch (report[0]) {
      case 'ready':
        this.#ready.resolve()
        break
      case 'started':
        this.#pid = report[1]
        this.#started.resolve(report[1])
        break
      case 'failed':
        this.#started.reject(new Error(report[1]))
        break
      case 'data':
        broadcast({ kind: 'pty-data', sessionId, payload: { ptyId, data: report[1] } })
        break
      case 'program':
        this.program = report[1]
        broadcast({ kind: 'pty-program', sessionId, payload: { ptyId, program: report[1] } })
        break
      case 'ended':
        this.#exitCode = report[1]
        this.#release()
        break
      case 'done':
        break
    }
  }

  #release(): void {
    if (this.#isReleased) return
    this.#isReleased = true
    const { registry, sessionId, ptyId, log } = this.#needs
    try {
      registry.releasePty(sessionId, ptyId)
    } catch (error) {
      log.warn({ err: error, sessionId, ptyId }, 'A terminal that has ended is still registered')
    }
    this.#ended.resolve()
  }

  /** Ends the terminal when its host is gone, which several events may tell. */
  #finish(error: Error): void {
    if (this.#isOver) return
    this.#isOver = true
    const { broadcast, sessionId, ptyId, onGone } = this.#needs
    this.#ready.reject(error)
    this.#started.reject(error)
    this.#release()
    broadcast({ kind: 'pty-exit', sessionId, payload: { ptyId, exitCode: this.#exitCode } })
    onGone()
  }
}
