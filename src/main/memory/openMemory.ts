import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { SessionContinuityOrchestrator, SessionContinuityStore } from '@loomdesk/engine-core/extensions/continuity'
import { memoryDirectory, memoryEnabled, memoryRuntime, teamMemoryEnabled } from '@loomdesk/ipc/areas/memory'
import { language } from '@loomdesk/ipc/areas/system'
import type { OpenFolder } from '../approvals/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager, SessionModule } from '../sessions/index.ts'
import { MemoryEditor } from './memoryEditor.ts'
import { createMemoryExtension } from './memoryExtension.ts'
import { MemoryFolders } from './memoryFolders.ts'
import { buildMemoryHandlers } from './memoryHandlers.ts'
import { createMemoryModel, type MemoryModelNeeds } from './memoryModel.ts'
import { MemoryProposals } from './memoryProposals.ts'
import { ProjectNotes, type RememberingSession } from './projectNotes.ts'
import { SessionMemories } from './sessionMemories.ts'
import { reviewTeamMemories } from './teamMemoryStore.ts'

interface Needs extends ServiceBase, Pick<MemoryModelNeeds, 'askHelper'> {
  /** Where the desktop keeps the key that protects the stored ones. */
  appDataDir?: string | undefined
  listKnownFolders: () => readonly string[]
  sessions: {
    changes: Pick<SessionManager['changes'], 'charge'>
    engines: Pick<SessionManager['engines'], 'listStarted' | 'renew'>
    store: { requireRecord(sessionId: string): RememberingSession; records(): readonly RememberingSession[] }
  }
}

/** Opens what agents remember of a session when its conversation is summed up, and from one session to the next. */
export function openMemory({ sessions: { changes, engines, store }, ...base }: Needs) {
  const { config, dataDir, now } = base
  const getSession = (sessionId: string) => store.requireRecord(sessionId)
  const needs = { ...base, getSession }
  const ask = createMemoryModel({ ...needs, charge: (sessionId, use) => changes.charge(sessionId, use) })
  const folders = new MemoryFolders(needs)
  const notes = new ProjectNotes({ ...needs, folders })
  const proposals = new MemoryProposals({ ...needs, folders })
  const sessions = new SessionMemories({ ...needs, folders, notes, ask })
  const continuityStore = new SessionContinuityStore({
    sessionsDir: join(dataDir, 'sessions'),
    now: () => new Date(now()).toISOString(),
  })
  /** The context window of the model that each session has now. A change of model leaves its extensions as they are. */
  const contextWindows = new Map<string, number | undefined>()

  const sessionModule: SessionModule = {
    extendConfig(sessionId, sessionConfig) {
      const session = getSession(sessionId)
      const memoryDir = folders.resolveSessionMemoryDir(session.projectPath)
      contextWindows.set(sessionId, sessionConfig.knownModels?.[sessionConfig.modelId]?.contextWindow)
      const continuity = new SessionContinuityOrchestrator({
        sessionId,
        store: continuityStore,
        readContextWindow: () => contextWindows.get(sessionId),
        ask: (question) => ask(sessionId, question),
        ...(memoryDir !== undefined && {
          memories: {
            instructions: proposals.describeFor(session),
            propose: (memories, turnId) => proposals.propose(sessionId, turnId, memories),
          },
        }),
      })
      const memory =
        memoryDir !== undefined &&
        createMemoryExtension({
          memoryDir,
          personalMemoryDir: folders.personalMemoryDir,
          teamMemoryDir: folders.resolveTeamDir(session.projectPath, session.workspaceRoot),
          getLanguage: () => config.get(language) ?? 'es',
          messageBuilder: sessions.createMessageBuilder(sessionId),
        })
      const { compaction, extensions = [] } = sessionConfig
      return {
        ...sessionConfig,
        ...(compaction && { compaction: { ...compaction, continuity } }),
        extensions: [...extensions, continuity, ...(memory ? [memory] : [])],
      }
    },
    listNotices: (sessionId) => proposals.listNotices(sessionId),
    onConversationCut: (sessionId, messages) => continuityStore.cut(sessionId, messages),
    onEngineReleased(sessionId) {
      sessions.forget(sessionId)
      contextWindows.delete(sessionId)
    },
  }
  return {
    folders,
    /** What automations keep in order. */
    maintenance: {
      expireProposals: (options: Parameters<MemoryProposals['expire']>[0]) => proposals.expire(options),
      reviewTeamMemories,
    },
    /** Reads the notes as the agent of a session gets them. */
    readProjectNotes: (sessionId: string) => notes.readEntries(getSession(sessionId)),
    settings: [memoryEnabled, memoryDirectory, teamMemoryEnabled, memoryRuntime],
    channels: buildMemoryHandlers({
      folders,
      editor: new MemoryEditor({ ...needs, folders }),
      proposals,
      notes,
      sessions,
      getSession,
    }),
    sessionModule,
    opens(projectPath: string, workspaceRoot?: string): OpenFolder[] {
      const usual = folders.listDefaultMemoryDirs(projectPath)
      // The environment may name another place, too, and no setting of the person's has to do with that.
      const hasChosen = config.get(memoryDirectory).trim() !== ''
      const own = folders.listMemoryDirs(projectPath).map((path) => {
        return { path, isWritable: true, isChosen: hasChosen && !usual.includes(path) }
      })
      // It may lie above a session in a part of the repository, and in another checkout than a copy.
      const teamDir = folders.resolveTeamDir(projectPath, workspaceRoot)
      return teamDir !== undefined && existsSync(teamDir) ? [...own, { path: teamDir }] : own
    },
    start: () => notes.migrateLegacyProjectMemory(store.records()),
    dispose: config.onChange((keys) => {
      if (![memoryEnabled, memoryDirectory, teamMemoryEnabled].some(({ key }) => keys.includes(key))) return
      folders.clearMemoryDirCache()
      for (const sessionId of engines.listStarted()) engines.renew(sessionId)
    }),
  }
}
