import { dirname, relative } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { BeforeToolControl } from '@loomdesk/engine-agents'
import { type EngineLogger, formatError, type HookRunSummary, leveledLog } from '@loomdesk/engine-shared'
import type { InstructionHome } from '../instructions/index.ts'
import { inferHookCommand } from './hookCommand.ts'
import { mergeHookControls } from './hookControl.ts'
import { type HookContent, type HookFile, listHookConfigFiles, readHookContent, readHookSum } from './hookFiles.ts'
import { appendHookLogEntry, sanitizeHookLog } from './hookLog.ts'
import { withinHookDepth } from './hookRecursion.ts'
import { type HookTarget, type HookTargets, nameTarget } from './hookTarget.ts'
import { type HookLimits, type HookResult, runHook } from './runHook.ts'
import { type HttpHookRules, runHttpHook } from './runHttpHook.ts'

/** Whose hooks are meant. Without a place, they are the person's own alone. */
export interface HookPlace {
  /** The folder that the person has opened. */
  projectPath: string
  /** Where the agents work: the project's folder or a worktree of it. */
  workspaceRoot: string
}

export interface ListedHook extends HookFile {
  /** The person has not confirmed this content yet. */
  waits: boolean
  sha256?: string
}

export interface HookRunRequest extends Pick<HookRunSummary, 'correlationId' | 'hookName' | 'runId' | 'sessionId'> {
  place: HookPlace | undefined
  /** What the hooks read. It is made only for those that there are. */
  describe: () => object | Promise<object>
  signal?: AbortSignal | undefined
}

/** How hooks run, whoever brings them. */
export interface HookOptions extends HookLimits, HttpHookRules {
  /** Where all hooks work. The session's folder when absent. */
  cwd?: string
  /** How often hooks may start themselves again. 3 when absent. */
  maxDepth?: number
}

export interface HooksNeeds extends InstructionHome, HookOptions {
  /** Holds the log of hooks. */
  dataDir: string
  logger?: EngineLogger | undefined
  now(): number
  isConfirmed(hook: BroughtHook): boolean
  /** Hooks that the program itself brings. They run after those in files. */
  initialTargets?: HookTargets | undefined
  /** Told how the hooks of each event have ended. */
  onRunSummary?: ((summary: HookRunSummary) => void) | undefined
}

/** A hook that a project brings, with the content that a person has to confirm. */
export interface BroughtHook {
  kind: 'hook'
  project: string
  /** Relative to that folder. */
  path: string
  sha256: string
}

interface RunnableHook {
  /** Names it in the log. */
  path: string
  target: HookTarget
}

const MAX_SUMMARIES = 100

/** How long the last hooks may go on when the application ends. */
const WIND_UP_MS = 1_500

/** Finds the hooks that may run, runs them, and remembers how that went. */
export class HookLifecycle {
  readonly #needs: HooksNeeds
  /** By session, the oldest first. */
  readonly #summaries = new Map<string, HookRunSummary[]>()
  readonly #running = new Set<Promise<unknown>>()
  readonly #disposing = new AbortController()
  #targets: HookTargets = {}

  constructor(needs: HooksNeeds) {
    this.#needs = needs
    this.refresh(needs.initialTargets ?? {})
  }

  /** Replaces the hooks that the program itself has brought, for all that is yet to run. */
  refresh(targets: HookTargets): void {
    this.#targets = structuredClone(targets)
  }

  /** What the program's own hooks can do, as they say. */
  get capabilities(): ReadonlySet<string> {
    return new Set(Object.values(this.#targets).flatMap((targets) => targets.flatMap((one) => one.capabilities ?? [])))
  }

  /** All that there are, also those that cannot run. */
  list(place: HookPlace | undefined): ListedHook[] {
    return this.#findFiles(place).map((file) => {
      if (file.problem) return { ...file, waits: false }
      try {
        const sha256 = readHookSum(file)
        return { ...file, waits: !this.#mayRun(file, sha256, place), sha256 }
      } catch (error) {
        return { ...file, waits: false, problem: { reason: 'unreadable', detail: formatError(error) } }
      }
    })
  }

  /** What a person reads before they confirm a hook. */
  read(place: HookPlace | undefined, path: string): HookContent {
    return readHookContent(this.#require(place, path))
  }

  /** What is to be confirmed, or no longer, of a hook that a person has read. Only the file's present content can be. */
  findBrought(place: HookPlace | undefined, path: string, sha256: string, isTrusted: boolean): BroughtHook {
    const file = this.#require(place, path)
    if (!file.project || !place) throw new Error(`Nobody has to confirm ${path}.`)
    if (isTrusted && readHookContent(file).sha256 !== sha256) throw new Error(`${path} has changed. Read it again.`)
    return toBrought(file, sha256, place)
  }

  /** Runs the hooks of an event, one after the other, and answers what they say together. */
  async run(request: HookRunRequest): Promise<BeforeToolControl | undefined> {
    const own = this.#targets[request.hookName] ?? []
    const hooks = [...this.#findRunnable(request), ...own.map((target) => ({ path: nameTarget(target), target }))]
    if (hooks.length === 0) return undefined
    const { maxDepth = 3 } = this.#needs
    const run = withinHookDepth(request.correlationId, Math.max(maxDepth, 0), () => this.#runAll(hooks, request))
    this.#running.add(run)
    return run.finally(() => this.#running.delete(run))
  }

  /** How hooks of a session have gone, the newest first. */
  listRuns(sessionId: string, limit = 20): HookRunSummary[] {
    const count = Math.min(Math.max(Math.floor(limit), 1), MAX_SUMMARIES)
    return (this.#summaries.get(sessionId) ?? []).slice(-count).toReversed()
  }

  forget(sessionId: string): void {
    this.#summaries.delete(sessionId)
  }

  /** Ends all hooks with what they have started. Those of the last moment get a little time. */
  async dispose(): Promise<void> {
    await Promise.race([Promise.allSettled(this.#running), delay(WIND_UP_MS, undefined, { ref: false })])
    this.#disposing.abort()
    await Promise.allSettled(this.#running)
  }

  async #runAll(hooks: readonly RunnableHook[], request: HookRunRequest): Promise<BeforeToolControl | undefined> {
    const { hookName, sessionId, runId, correlationId, place, signal } = request
    const { homeDir, now } = this.#needs
    const payload = JSON.stringify(await request.describe())
    const startedAt = new Date(now()).toISOString()
    const homePath = dirname(homeDir)
    const folders = { cwd: this.#needs.cwd ?? place?.workspaceRoot ?? homePath, homePath }
    const ending = signal ? AbortSignal.any([signal, this.#disposing.signal]) : this.#disposing.signal
    const results: HookResult[] = []
    for (const { path, target } of hooks) {
      // The later one sees what the earlier one has left.
      // oxlint-disable-next-line no-await-in-loop
      const result = await (target.kind === 'command'
        ? runHook(target.command, payload, folders, this.#needs, ending)
        : runHttpHook(target, payload, this.#needs, ending))
      results.push(result)
      this.#log(request, path, result, startedAt)
    }
    const error = results.findLast((result) => result.error !== undefined)?.error
    this.#remember({
      sessionId,
      runId,
      hookName,
      correlationId,
      startedAt,
      finishedAt: new Date(now()).toISOString(),
      statuses: results.map(({ status }) => status),
      ...(error !== undefined && { error: sanitizeHookLog(error) }),
    })
    return results.reduce<BeforeToolControl | undefined>(
      (merged, { control }) => mergeHookControls(merged, control),
      undefined,
    )
  }

  #findFiles(place: HookPlace | undefined): HookFile[] {
    const { homeDir, isIsolated } = this.#needs
    return isIsolated() ? [] : listHookConfigFiles({ homeDir, workspacePath: place?.workspaceRoot })
  }

  /** With the command line of the very content that the person has confirmed. */
  #findRunnable({ hookName, place }: HookRunRequest): RunnableHook[] {
    return this.#findFiles(place).flatMap((file) => {
      if (file.event !== hookName || file.problem) return []
      try {
        if (!this.#mayRun(file, readHookSum(file), place)) return []
        const { text, sha256 } = readHookContent(file)
        if (!this.#mayRun(file, sha256, place)) return []
        return { path: file.path, target: { kind: 'command', command: inferHookCommand(file.path, text) } }
      } catch (error) {
        leveledLog(this.#needs.logger, 'warn', `hook ${hookName} failed`, { err: error, path: file.path })
        return []
      }
    })
  }

  #mayRun(file: HookFile, sha256: string, place: HookPlace | undefined): boolean {
    if (!file.project) return true
    return place !== undefined && this.#needs.isConfirmed(toBrought(file, sha256, place))
  }

  #require(place: HookPlace | undefined, path: string): HookFile {
    const file = this.#findFiles(place).find((one) => one.path === path && !one.problem)
    if (!file) throw new Error(`There is no hook at ${path}.`)
    return file
  }

  #remember(summary: HookRunSummary): void {
    const summaries = [...(this.#summaries.get(summary.sessionId) ?? []), summary]
    this.#summaries.set(summary.sessionId, summaries.slice(-MAX_SUMMARIES))
    this.#needs.onRunSummary?.(structuredClone(summary))
  }

  #log(request: HookRunRequest, path: string, result: HookResult, at: string): void {
    const { hookName, sessionId, runId, correlationId } = request
    const { dataDir, logger } = this.#needs
    const { status, exitCode, error, output } = result
    if (status !== 'completed' && error !== undefined) {
      leveledLog(logger, 'warn', `hook ${hookName} ${status}`, { path, error })
    }
    const entry = { at, sessionId, runId, correlationId, hookName, path, status, exitCode, error, output }
    appendHookLogEntry({ dataDir, logger }, entry)
  }
}

/** Worktrees are copies of the project: what was confirmed there need not be confirmed again. */
function toBrought({ path }: HookFile, sha256: string, { projectPath, workspaceRoot }: HookPlace): BroughtHook {
  return { kind: 'hook', project: projectPath, path: relative(workspaceRoot, path), sha256 }
}
