import { type AgentTool, describeToolCall, withoutUndefined, withTimeout } from '@loomdesk/engine-shared'
import type { ExecutorOptions } from '../executors/defaultExecutors.ts'
import { COMMAND_ENDING_MS } from '../shell/index.ts'
import { createToolSearch, type DeferredTool, ToolIndex, type ToolIndexEntry } from '../tool-index/index.ts'
import { createBuiltinFamilies, declareBuiltinTool, filterAvailableTools } from '../tools/index.ts'
import type { WebFetchOptions } from '../web/index.ts'
import { resolveWorkspacePath } from './turnInput.ts'
import type { RuntimeCapabilities, SessionConfig } from './types.ts'

interface SessionToolsOptions {
  config: SessionConfig
  capabilities: RuntimeCapabilities | undefined
  /** Hands tools to the agent, behind those that it has. */
  addTools: (tools: readonly AgentTool[]) => void
  showOutput: (toolCallId: string, lastLines: string) => void
}

/** The tools of a session's agent: those that it has, those that it can load, and what they are doing. */
export class SessionTools {
  readonly #options: SessionToolsOptions
  /** Their order is that of every later request: another one would cost the provider's cache of the conversation. */
  readonly #loaded: Map<string, AgentTool>
  readonly #working = new Set<Promise<unknown>>()
  #alwaysLoaded!: readonly AgentTool[]
  #index!: ToolIndex
  /** Leaves out what the agent must not have. */
  #limit!: (tools: readonly AgentTool[]) => readonly AgentTool[]

  constructor(options: SessionToolsOptions) {
    const { config } = options
    this.#options = options
    this.configure(config)
    const loaded = config.loadedTools?.map((tool) => (typeof tool === 'string' ? this.#index.findTool(tool) : tool))
    this.#loaded = new Map(loaded?.flatMap((tool) => (tool ? [[tool.name, tool]] : [])))
  }

  /** All that the agent has. */
  list(): AgentTool[] {
    const loaded = [...this.#loaded.values()].filter(({ name }) => !this.#isAlwaysLoaded(name))
    return [...this.#alwaysLoaded, ...loaded].map((tool) => this.#observe(tool))
  }

  /** Applies a changed configuration. For example, the model decides which tools are built in. */
  configure(config: SessionConfig): void {
    const { capabilities = {} } = this.#options
    const { cwd, providerId, modelId, mode, toolPolicies, enableTools = true, removedTools = [] } = config
    const isKept = ({ name }: AgentTool) => !removedTools.includes(name)
    const withoutRemoved = <Family extends { tools: readonly AgentTool[] }>(families: readonly Family[]) =>
      families.map((family) => ({ ...family, tools: family.tools.filter(isKept) }))
    const limit = (tools: readonly AgentTool[]) =>
      filterAvailableTools(config.limitTools?.(tools) ?? tools, toolPolicies)
    this.#limit = limit
    const builtin = enableTools
      ? withoutRemoved(
          createBuiltinFamilies({
            cwd,
            providerId,
            modelId,
            mode,
            toolRoutingRules: config.toolRoutingRules,
            toolPolicies,
            toolTimeoutMs: config.toolTimeoutMs,
            executorOptions: { webFetch: followRedirects(cwd, capabilities), ...resolveSessionExecutorOptions(config) },
            executorOverrides: { ...capabilities.toolExecutors, ...config.toolExecutors },
          }),
        )
      : []
    const toolFamilies = withoutRemoved(config.toolFamilies ?? [])
    this.#index = new ToolIndex({
      builtin,
      families: toolFamilies,
      listLate: config.listLateTools,
      limit,
    })
    const toolSearch = createToolSearch({
      // A running turn keeps this tool when the index changes.
      index: { find: (name) => this.#index.find(name), search: (query) => this.#index.search(query) },
      isLoaded: ({ tools }) => tools.every(({ name }) => this.#has(name)),
      load: (entry) => this.#load(entry),
    })
    this.#alwaysLoaded = [
      ...limit(builtin.flatMap(({ isAlwaysLoaded, tools }) => (isAlwaysLoaded ? tools : []))),
      ...(enableTools && isKept(toolSearch) ? [toolSearch] : []),
      ...limit(toolFamilies.flatMap(({ isAlwaysLoaded, tools }) => (isAlwaysLoaded ? tools : []))),
    ]
  }

  /** Loads what the agent would load by that name, and answers what its tools are called. */
  async load(name: string): Promise<string[]> {
    const entry = await this.#index.find(name)
    this.#load(entry)
    return entry.tools.map((tool) => tool.name)
  }

  /** Also finds what the agent has not loaded. */
  find(name: string): AgentTool | undefined {
    const own = [...this.#alwaysLoaded, ...this.#loaded.values()].find((tool) => tool.name === name)
    const tool = own ?? this.#index.findTool(name)
    return tool && this.#observe(tool)
  }

  /** What the agent could load and has not. */
  async listDeferred(): Promise<DeferredTool[]> {
    const { entries } = await this.#index.list()
    const waiting = entries.filter(({ tools }) => !tools.every(({ name }) => this.#has(name)))
    return waiting.map(({ tools: _tools, ...entry }) => ({ ...entry, identity: entry.id, availability: 'available' }))
  }

  /** Of several with one name, the first counts, and none takes the place of a tool that is there. Answers the added names. */
  add(tools: readonly AgentTool[]): string[] {
    const added = [
      ...new Map(
        this.#limit(tools)
          .toReversed()
          .map((tool) => [tool.name, tool]),
      ).values(),
    ]
      .toReversed()
      .filter(({ name }) => !this.#has(name))
    for (const tool of added) this.#loaded.set(tool.name, tool)
    this.#options.addTools(added.map((tool) => this.#observe(tool)))
    return added.map(({ name }) => name)
  }

  /** For a configuration that has these names among its `removedTools`. */
  remove(names: readonly string[], config: SessionConfig): void {
    for (const name of names) this.#loaded.delete(name)
    this.configure(config)
  }

  /** What the agent could load. */
  findWaiting(name: string): AgentTool | undefined {
    return this.#index.findTool(name)
  }

  /** Waits until no tool works any more, which takes a stopped command a moment longer than its agent. */
  async settle(): Promise<void> {
    await withTimeout(Promise.allSettled(this.#working), COMMAND_ENDING_MS, 'A tool goes on although it was stopped.')
  }

  #has(name: string): boolean {
    return this.#loaded.has(name) || this.#isAlwaysLoaded(name)
  }

  #isAlwaysLoaded(name: string): boolean {
    return this.#alwaysLoaded.some((tool) => tool.name === name)
  }

  #load({ id, source, tools }: ToolIndexEntry): void {
    const { config, addTools } = this.#options
    const missing = tools.filter(({ name }) => !this.#has(name))
    if (missing.length === 0) return
    config.onToolsLoaded?.(missing.map(({ name }) => ({ name, source, identity: id })))
    for (const tool of missing) this.#loaded.set(tool.name, tool)
    addTools(missing.map((tool) => this.#observe(tool)))
  }

  #observe(tool: AgentTool): AgentTool {
    return {
      ...tool,
      // Read with each request, since the description may change.
      get description() {
        return tool.description
      },
      execute: (input, context) => {
        const { toolCallId } = context
        const showOutput =
          toolCallId === undefined ? undefined : (lastLines: string) => this.#options.showOutput(toolCallId, lastLines)
        const work = tool.execute(input, { ...context, showOutput })
        const forget = () => this.#working.delete(work)
        this.#working.add(work)
        work.then(forget, forget)
        return work
      },
    }
  }
}

/** Later sources count more. */
export function normalizeRuntimeCapabilities(
  ...sources: readonly (RuntimeCapabilities | undefined)[]
): RuntimeCapabilities {
  const merged: RuntimeCapabilities = {}
  for (const { toolExecutors, ...others } of sources.filter((source) => source !== undefined)) {
    Object.assign(merged, withoutUndefined(others))
    if (toolExecutors) merged.toolExecutors = { ...merged.toolExecutors, ...toolExecutors }
  }
  return merged
}

/** A page could send an agent, and what it knows, to a site of which nobody has heard. */
function followRedirects(cwd: string, { isToolCallAllowed }: RuntimeCapabilities): WebFetchOptions {
  const toolName = 'fetch_web_content'
  return {
    mayFollow({ href }, { approvalGranted, sessionId }) {
      // Where nobody is asked about a page, nobody minds where it leads.
      if (!approvalGranted) return true
      const input = { requests: [{ url: href, prompt: '' }] }
      const facts = describeToolCall(declareBuiltinTool(toolName, cwd), input)
      return isToolCallAllowed?.({ sessionId, toolName, input, facts }) === true
    },
  }
}

/** Keeps the executors that know no scope inside the workspace. */
export function resolveSessionExecutorOptions(config: SessionConfig): ExecutorOptions {
  const { executorOptions = {} } = config
  const workspaceRoot = resolveWorkspacePath(config)
  return {
    ...executorOptions,
    fileRead: { workspaceRoot, ...executorOptions.fileRead },
    editor: { workspaceRoot, ...executorOptions.editor },
    applyPatch: { workspaceRoot, ...executorOptions.applyPatch },
  }
}
