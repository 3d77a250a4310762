import type { SessionConfig } from '@loomdesk/engine-core/host'
import type { LateToolFamily, SessionToolFamily } from '@loomdesk/engine-core/tool-index'
import { createBuiltinFamilies, type ToolExecutors } from '@loomdesk/engine-core/tools'
import { type AgentTool, withTimeout } from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import { readLoadedTools, type StoredTool, writeLoadedTools } from './loadedTools.ts'
import { toEngineMode } from './sessionRecord.ts'
import type { SessionServices } from './sessionServices.ts'
import type { SessionStore } from './sessionStore.ts'

/** How long a session's first request waits for tools that its agent has loaded before. */
const LATE_FAMILY_MS = 10_000

const callNobody = async () => {}

/** Stands for what the host does behind built-in tools, where these are only listed. */
export const HOST_EXECUTORS: ToolExecutors = {
  askQuestion: callNobody,
  askQuestions: callNobody,
  backgroundJob: callNobody,
  backgroundJobStatus: callNobody,
  backgroundJobCancel: callNobody,
  backgroundJobWait: callNobody,
  backgroundJobReadLog: callNobody,
  notebook: callNobody,
  browserNavigate: callNobody,
  browserReadPage: async () => ({ yaml: '' }),
  browserClick: callNobody,
  browserType: callNobody,
  browserReadConsole: async () => ({ entries: [] }),
  browserScreenshot: callNobody,
  browserTabs: callNobody,
  browserLogin: callNobody,
  browserTypeSecret: callNobody,
  secretsList: callNobody,
  secretsRun: callNobody,
  secretsGenerate: callNobody,
  secretsSave: callNobody,
  secretsGroup: callNobody,
  secretsSetWebsite: callNobody,
}

interface Needs extends Pick<SessionServices, 'engine' | 'modules' | 'providers'> {
  store: SessionStore
}

/** The tools that the application's subjects bring for each session, and which of them its agent has loaded. */
export class SubjectTools {
  readonly #needs: Needs
  readonly #families = new Map<string, readonly SessionToolFamily[]>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  list(sessionId: string): AgentTool[] {
    return this.#listFamilies(sessionId).flatMap(({ tools }) => tools)
  }

  /** Finds which of the names belong to no tool that the session's agent has or could load. No engine has to run it. */
  async listMissing(sessionId: string, names: readonly string[]): Promise<string[]> {
    const { workspaceRoot, providerId = '', modelId = '', mode } = this.#needs.store.requireRecord(sessionId)
    const builtin = createBuiltinFamilies({
      cwd: workspaceRoot,
      providerId: this.#needs.providers.getServiceId(providerId),
      modelId,
      mode: toEngineMode(mode),
      executorOverrides: { ...HOST_EXECUTORS, lsp: async () => {}, skills: async () => '' },
    })
    const known = new Set(['tool_search', ...this.list(sessionId).map(({ name }) => name)])
    for (const { tools, aliases = [] } of builtin) {
      for (const name of [...tools.map((tool) => tool.name), ...aliases]) known.add(name)
    }
    const missing = [...new Set(names)].filter((name) => !known.has(name))
    if (missing.length === 0) return []
    const late = await Promise.all(
      this.#listLate(sessionId).map(({ listTools }) =>
        withTimeout(listTools(), LATE_FAMILY_MS, 'It has not answered yet.').catch(() => []),
      ),
    )
    return missing.filter((name) => !late.flat().some((tool) => tool.name === name))
  }

  /** What the engine is to know of them. */
  describe(
    sessionId: string,
  ): Pick<SessionConfig, 'enableSpawnAgent' | 'listLateTools' | 'onToolsLoaded' | 'toolFamilies'> {
    return {
      // A subject brings its own.
      enableSpawnAgent: false,
      toolFamilies: this.#listFamilies(sessionId),
      listLateTools: () => this.#listLate(sessionId),
      onToolsLoaded: (added) => {
        const isAdded = (tool: StoredTool) => added.some(({ name }) => name === tool.name)
        this.#changeLoaded(sessionId, (tools) => [...tools.filter((tool) => !isAdded(tool)), ...added])
      },
    }
  }

  /**
   * Finds what the agent had loaded when its engine ended. A tool that has gone, or belongs to somebody else now, stops this
   * start alone: it is forgotten, and the next one goes on without it.
   */
  async restore(sessionId: string): Promise<readonly (AgentTool | string)[]> {
    const loaded = readLoadedTools(this.#needs.store.requireRecord(sessionId))
    const found = await Promise.all(loaded.map((tool) => this.#find(sessionId, tool)))
    const lost = loaded.filter((_, index) => !found[index]).map(({ name }) => name)
    if (lost.length === 0) return found.flatMap((tools) => tools ?? [])
    this.#forgetTools(sessionId, lost)
    const tools = lost.join(', ')
    const message = `Tools that this session had loaded are unavailable or changed: ${tools}. Send the message again to go on without them.`
    throw localizedError(message, 'sessionRefusal.lostTools', { tools: tools.replaceAll('_', ' ') })
  }

  /** Takes away what the agent has loaded from owners that may no longer serve the session. */
  async reconcileRevokedTools(sessionId: string): Promise<void> {
    const { engine, store } = this.#needs
    const loaded = readLoadedTools(store.requireRecord(sessionId))
    if (loaded.length === 0) return
    const owners = new Set(
      [...this.#listFamilies(sessionId), ...this.#listLate(sessionId)].map(({ identity }) => identity),
    )
    const revoked = loaded
      .filter(({ source, identity }) => source !== 'core' && identity !== undefined && !owners.has(identity))
      .map(({ name }) => name)
    if (revoked.length === 0) return
    await engine.engine.removeSessionTools(sessionId, revoked)
    this.#forgetTools(sessionId, revoked)
  }

  /** Forgets a deleted session. */
  forget(sessionId: string): void {
    this.#families.delete(sessionId)
  }

  /** Answers nothing for a tool that has gone, and an empty list for one that is only out of reach now. */
  async #find(
    sessionId: string,
    { name, source, identity }: StoredTool,
  ): Promise<readonly (AgentTool | string)[] | undefined> {
    if (source === 'core') return [name]
    const isOwner = (family: { identity: string }) => identity === undefined || family.identity === identity
    const late = this.#listLate(sessionId).filter(isOwner)
    try {
      const answers = late.map(({ listTools }) => withTimeout(listTools(), LATE_FAMILY_MS, 'It has not answered yet.'))
      const families = this.#listFamilies(sessionId).filter(isOwner)
      const tools = [...families.map((family) => family.tools), ...(await Promise.all(answers))].flat()
      const tool = tools.find((one) => one.name === name)
      if (tool) return [tool]
      if (identity === undefined) return [name]
      return late.some(({ isLoose }) => isLoose) ? [] : undefined
    } catch {
      return []
    }
  }

  #listFamilies(sessionId: string): readonly SessionToolFamily[] {
    let families = this.#families.get(sessionId)
    if (!families) {
      families = this.#needs.modules.flatMap((module) => module.tools?.(sessionId) ?? [])
      this.#families.set(sessionId, families)
    }
    return families
  }

  #listLate(sessionId: string): readonly LateToolFamily[] {
    return this.#needs.modules.flatMap((module) => module.lateTools?.(sessionId) ?? [])
  }

  #forgetTools(sessionId: string, names: readonly string[]): void {
    this.#changeLoaded(sessionId, (tools) => tools.filter(({ name }) => !names.includes(name)))
  }

  #changeLoaded(sessionId: string, change: (tools: readonly StoredTool[]) => readonly StoredTool[]): void {
    this.#needs.store.update(sessionId, (record) => writeLoadedTools(record, change(readLoadedTools(record))))
  }
}
