// Loaded together when an agent first asks for another program's sessions, as each start would have to wait for them.
export { discoverClaudeLiveSession, listClaudeLiveSessions, requireIdleClaudeSession } from './claudeProcesses.ts'
export { extractClaudeMessages, readClaudeTranscript, searchClaudeSessions } from './claudeTranscripts.ts'
export { runClaudeTurn } from './claudeTurns.ts'
export { extractCodexMessages, searchCodexSessions } from './codexHistory.ts'
export { findCodexThread, listCodexThreads, readCodexTurns } from './codexThreads.ts'
export { runCodexTurn } from './codexTurns.ts'
