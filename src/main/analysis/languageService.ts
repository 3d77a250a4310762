import { realpath, stat } from 'node:fs/promises'
import { totalmem } from 'node:os'
import { extname, join, relative } from 'node:path'
import type { PathScope } from '@loomdesk/engine-core/access'
import { resolveConfinedPath } from '@loomdesk/engine-core/files'
import { createReadFilter } from '@loomdesk/engine-core/search'
import type { LspExecutor } from '@loomdesk/engine-core/tools'
import { DECLARING_LANGUAGES, findSymbols } from '@loomdesk/engine-core/workspace-index'
import { formatError, toSlashes } from '@loomdesk/engine-shared'
import type { LanguageProvider, LanguageStatus } from '@loomdesk/ipc/areas/lsp'
import { version } from 'typescript'
import { type AnalysisInput, type Diagnostic, TYPESCRIPT_SOURCE_EXTENSIONS } from './analysisProtocol.ts'
import { type AnalysisWorker, startWorker } from './startWorker.ts'
import { WorkerClient } from './workerClient.ts'

const TIMEOUT_MS = 60_000
/** The compiler holds hundreds of megabytes, and an agent at work asks again sooner. */
const REST_MS = 2 * 60_000
const SLOW_FAILURE_MS = 5000
const PAUSE_MS = 10 * 60_000

/** What the compilers of all folders may take while they have nothing to do: an eighth of the machine's memory. */
const COMPILER_BYTES = 500e6
const MOST_RESTING = Math.max(1, Math.floor(totalmem() / 8 / COMPILER_BYTES))

interface Options {
  createWorker?: () => AnalysisWorker
  timeoutMs?: number
  restMs?: number
  mostResting?: number
}

interface Workspace {
  client: WorkerClient
  lastError?: string | undefined
  /**
   * Until when errors are not looked for unasked. An analysis that takes long and fails would take up the machine after
   * each change.
   */
  pausedUntil: number
}

/** Answers what agents ask about sources: all of TypeScript and JavaScript, and what those of other languages declare. */
export class LanguageService {
  readonly #options: Required<Options>
  readonly #workspaces = new Map<string, Workspace>()

  constructor({
    createWorker = startWorker,
    timeoutMs = TIMEOUT_MS,
    restMs = REST_MS,
    mostResting = MOST_RESTING,
  }: Options = {}) {
    this.#options = { createWorker, timeoutMs, restMs, mostResting }
  }

  /** Answers the questions of agents. Each finds what it may read. The id is that of its own session. */
  createExecutor(buildScope: (sessionId: string) => PathScope): LspExecutor {
    return async (input, cwd, { approvalGranted, sessionId, signal }) => {
      const scope = buildScope(sessionId)
      const path = resolveConfinedPath(cwd, input.path, { scope, approvalGranted })
      const stats = await stat(path)
      const root = await realpath(cwd)
      const mayRead = createReadFilter(scope, cwd)
      if (stats.isFile() && canAnalyze(path)) {
        const found = await this.#analyze(cwd, { ...input, path }, signal)
        return found.filter((entry) => !('text' in entry) || mayRead(toRelative(root, entry.file)))
      }
      if (input.operation !== 'symbols') {
        throw new Error(
          `Only TypeScript and JavaScript files have ${input.operation} here. For this path, ask for symbols.`,
        )
      }
      const symbols = await findSymbols(root, { path: toRelative(root, await realpath(path)), name: input.query })
      return symbols
        .filter((symbol) => mayRead(symbol.path))
        .map(({ path: file, line, ...symbol }) => ({ ...symbol, file: join(root, file), line: line - 1 }))
    }
  }

  /** Finds the errors that the author of a file should hear of unasked. Files that cannot be analysed have none. */
  async findErrors(cwd: string, path: string): Promise<readonly Diagnostic[]> {
    if (!canAnalyze(path) || this.#isPaused(cwd)) return []
    return (await this.#analyze(cwd, { operation: 'errors', path })) as readonly Diagnostic[]
  }

  /** Starts the analysis for an agent that writes a file just now. */
  prepare(cwd: string, path: string): void {
    if (!canAnalyze(path) || this.#isPaused(cwd) || this.getStatus(cwd).state !== 'off') return
    // Whatever is wrong will be told of the file itself.
    this.#analyze(cwd, { operation: 'prepare', path }).catch(() => {})
  }

  getStatus(cwd: string): LanguageStatus {
    const workspace = this.#workspaces.get(cwd)
    return {
      state: workspace?.client.state ?? 'off',
      ...(workspace?.lastError !== undefined && { lastError: workspace.lastError }),
      providers,
    }
  }

  dispose(): void {
    for (const { client } of this.#workspaces.values()) client.dispose()
  }

  #isPaused(cwd: string): boolean {
    return performance.now() < (this.#workspaces.get(cwd)?.pausedUntil ?? 0)
  }

  async #analyze(cwd: string, input: AnalysisInput, signal?: AbortSignal) {
    const workspace = this.#workspaces.get(cwd) ?? {
      client: new WorkerClient({ cwd, ...this.#options }),
      pausedUntil: 0,
    }
    // The one that was used last is the last one to go.
    this.#workspaces.delete(cwd)
    this.#workspaces.set(cwd, workspace)
    const startedAt = performance.now()
    try {
      const result = await workspace.client.execute(input, signal)
      workspace.lastError = undefined
      return result
    } catch (error) {
      if (!signal?.aborted) workspace.lastError = formatError(error)
      if (performance.now() - startedAt > SLOW_FAILURE_MS) workspace.pausedUntil = performance.now() + PAUSE_MS
      throw error
    } finally {
      this.#endOldest()
    }
  }

  #endOldest(): void {
    const resting = [...this.#workspaces.values()].filter(({ client }) => client.state === 'ready')
    for (const { client } of resting.slice(0, -this.#options.mostResting)) client.rest()
  }
}

const providers: readonly LanguageProvider[] = [
  {
    id: 'typescript',
    languageIds: ['typescript', 'javascript'],
    fileExtensions: TYPESCRIPT_SOURCE_EXTENSIONS,
    capabilities: ['diagnostics', 'symbols', 'references'],
    command: 'tsc',
    version,
    installPolicy: 'bundled',
  },
  {
    id: 'declarations',
    languageIds: Object.keys(DECLARING_LANGUAGES),
    fileExtensions: Object.values(DECLARING_LANGUAGES).flat(),
    capabilities: ['symbols'],
    command: 'rg',
    installPolicy: 'bundled',
  },
]

function canAnalyze(path: string): boolean {
  return TYPESCRIPT_SOURCE_EXTENSIONS.includes(extname(path))
}

function toRelative(root: string, path: string): string {
  return toSlashes(relative(root, path))
}
