import type { SessionConfig, SubAgentInput } from './types.ts'

/** What an agent takes over from the one that starts it. */
export function inheritConfig(parent: SessionConfig, { config, sessionId }: SubAgentInput): SessionConfig {
  const {
    // These speak for a chat, with the person who writes there.
    expandPrompt: _expandPrompt,
    keepTurnOpen: _keepTurnOpen,
    loadedTools: _loadedTools,
    onToolsLoaded: _onToolsLoaded,
    readNotes: _readNotes,
    takesNextPrompt: _takesNextPrompt,
    ...shared
  } = parent
  return {
    ...shared,
    // What a chat remembers of itself is no part of another conversation.
    compaction: parent.compaction && { ...parent.compaction, continuity: undefined },
    ...config,
    sessionId,
  }
}
