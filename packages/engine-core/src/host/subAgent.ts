import { resolveScope } from '../access/index.ts'
import type { SessionConfig, SubAgentInput } from './types.ts'

/** What an agent takes over from the one that starts it. It never has a tool that its parent may not have. */
export function inheritConfig(parent: SessionConfig, { config, narrowScope, sessionId }: SubAgentInput): SessionConfig {
  const {
    // These belong to a chat in which a person writes.
    expandPrompt: _expandPrompt,
    keepTurnOpen: _keepTurnOpen,
    loadedTools: _loadedTools,
    onToolsLoaded: _onToolsLoaded,
    readNotes: _readNotes,
    role: _role,
    takesNextPrompt: _takesNextPrompt,
    ...shared
  } = parent
  const narrowed = () => {
    const scope = resolveScope(parent.executorOptions?.scope)
    return scope && narrowScope?.(scope)
  }
  return {
    ...shared,
    // What a chat remembers of itself is no part of another conversation.
    compaction: parent.compaction && { ...parent.compaction, continuity: undefined, continuityModel: undefined },
    ...config,
    executorOptions: { ...parent.executorOptions, ...config?.executorOptions, ...(narrowScope && { scope: narrowed }) },
    limitTools: (tools) => {
      const left = parent.limitTools?.(tools) ?? tools
      return config?.limitTools?.(left) ?? left
    },
    sessionId,
  }
}
