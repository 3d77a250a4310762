import { type AgentTool, withTimeout } from '@loomdesk/engine-shared'
import type { ExecutorOptions } from '../executors/defaultExecutors.ts'
import { COMMAND_ENDING_MS } from '../shell/index.ts'
import { createBuiltinToolsList, type ToolExecutors } from '../tools/index.ts'
import { resolveWorkspacePath } from './turnInput.ts'
import type { RuntimeCapabilities, SessionConfig } from './types.ts'

/** What a session has for its agent. */
export interface SessionTools {
  tools: AgentTool[]
  /** Waits until no tool works any more, which takes a stopped command a moment longer than its agent. */
  settle: () => Promise<void>
}

export function buildSessionTools(config: SessionConfig, toolExecutors?: ToolExecutors): SessionTools {
  const { cwd, providerId, modelId, mode, toolPolicies, enableTools = true, extraTools = [] } = config
  const builtinTools = enableTools
    ? createBuiltinToolsList({
        cwd,
        providerId,
        modelId,
        mode,
        toolPolicies,
        executorOptions: resolveSessionExecutorOptions(config),
        executorOverrides: toolExecutors,
      })
    : []
  const byName = new Map<string, AgentTool>()
  for (const tool of [...builtinTools, ...extraTools]) if (!byName.has(tool.name)) byName.set(tool.name, tool)

  const working = new Set<Promise<unknown>>()
  const observe = (tool: AgentTool): AgentTool => ({
    ...tool,
    execute: (input, context) => {
      const work = tool.execute(input, context)
      const forget = () => working.delete(work)
      working.add(work)
      work.then(forget, forget)
      return work
    },
  })
  return {
    tools: [...byName.values()].map(observe),
    settle: async () => {
      await withTimeout(Promise.allSettled(working), COMMAND_ENDING_MS, 'A tool goes on although it was stopped.')
    },
  }
}

/** Later sources count more. */
export function normalizeRuntimeCapabilities(
  ...sources: readonly (RuntimeCapabilities | undefined)[]
): RuntimeCapabilities {
  const merged: RuntimeCapabilities = {}
  for (const { toolExecutors, requestToolApproval } of sources.filter((source) => source !== undefined)) {
    if (toolExecutors) merged.toolExecutors = { ...merged.toolExecutors, ...toolExecutors }
    if (requestToolApproval) merged.requestToolApproval = requestToolApproval
  }
  return merged
}

/** Keeps the executors that know no scope inside the workspace. */
function resolveSessionExecutorOptions(config: SessionConfig): ExecutorOptions {
  const { executorOptions = {} } = config
  const workspaceRoot = resolveWorkspacePath(config)
  return {
    ...executorOptions,
    fileRead: { workspaceRoot, ...executorOptions.fileRead },
    editor: { workspaceRoot, ...executorOptions.editor },
    applyPatch: { workspaceRoot, ...executorOptions.applyPatch },
  }
}
