/*
 * Joins the language service to the sessions. Files that an agent changes through the editor or a
 * patch go to the session's own `ChangedFiles`, which looks for errors through the service. After
 * the tools have run, a hook adds what was found as a note, and the next call of the model
 * confirms it. The service is shared by all sessions, while changes are kept for each session and
 * notes for each agent.
 */
import type { SessionExtension } from '@loomdesk/engine-agents'
import type { ExecutorOptions } from '@loomdesk/engine-core/executors'
import { lspChannels } from '@loomdesk/ipc/areas/lsp'
import type { ApprovalGate } from '../approvals/index.ts'
import { serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager, SessionModule } from '../sessions/index.ts'
import { ChangedFiles } from './changedFiles.ts'
import { LanguageService } from './languageService.ts'
import type { ErrorNote } from './toldErrors.ts'

interface Needs extends Pick<ServiceBase, 'log'> {
  sessions: Pick<SessionManager, 'resolveFolder' | 'store'>
  approvals: Pick<ApprovalGate, 'buildSessionScope'>
  language?: LanguageService
  /** How long the next request of an agent waits for the errors in the files that it has just changed. */
  maxWaitMs?: number
}

/** Opens what lets agents ask about sources, and tells them of the errors that they have made. */
export function openAnalysis({ log, sessions, approvals, language = new LanguageService(), maxWaitMs = 2000 }: Needs) {
  // Filled at the first change of a session. Readers use `get`, so a session that has changed
  // nothing gets no entry and no notes.
  const changes = new Map<string, ChangedFiles>()
  const openChanges = (sessionId: string): ChangedFiles => {
    const known = changes.get(sessionId)
    if (known) return known
    const opened = new ChangedFiles({
      findErrors: (cwd, file) => language.findErrors(cwd, file),
      onFailure: (error) => log.debug({ err: error, sessionId }, 'A changed file could not be analysed'),
    })
    changes.set(sessionId, opened)
    return opened
  }

  // One executor serves all sessions. It asks for the scope anew at each question, by the id of
  // the session that asks.
  const lookUp = language.createExecutor((sessionId) => approvals.buildSessionScope(sessionId))
  const sessionModule: SessionModule = {
    extendConfig: (sessionId, config) => ({
      ...config,
      toolExecutors: { ...config.toolExecutors, lsp: lookUp },
      executorOptions: followChanges(config.executorOptions, (files, cwd, { agentId }) =>
        openChanges(sessionId).add(files, { agentId, cwd }),
      ),
    }),
    // The map is read at each call, since the entry may not exist yet when the extension is made.
    extensions: (sessionId) => [tellErrors((agentId) => changes.get(sessionId)?.write({ agentId, maxWaitMs }))],
    onEngineEvent(sessionId, { type, payload }) {
      if (type !== 'agent_event' || payload.event.type !== 'tool_call_begun') return
      const { toolName, path } = payload.event
      const { environmentId, workspaceRoot } = sessions.store.requireRecord(sessionId)
      // The service reads the local disk, so a path from another environment would mean nothing to
      // it. Starting as the call begins lets the compiler load while the edit is still under way.
      if (toolName === 'editor' && path && environmentId === 'local') language.prepare(workspaceRoot, path)
    },
    // Errors that were found too late for the last turn.
    readNotes: (sessionId) => changes.get(sessionId)?.write(),
    close(sessionId, reason) {
      // For any other reason the entry stays, and with it the errors that have not been told yet.
      if (reason === 'deleted') changes.delete(sessionId)
    },
  }
  return {
    sessionModule,
    channels: serve(lspChannels, {
      'lsp:status': ({ sessionId }) => language.getStatus(sessions.resolveFolder(sessionId)),
    }),
    diagnose(sessionId: string) {
      const metadata = { ...language.getStatus(sessions.resolveFolder(sessionId)) }
      // The status is the same whatever the service does. Its state and last error are found in
      // the metadata.
      return { lsp: { status: 'pass' as const, reasonCode: 'lsp-status-observed', metadata } }
    },
    // This also ends a service that the caller has passed in.
    dispose: () => language.dispose(),
  }
}

type WriteOptions = Pick<NonNullable<ExecutorOptions['editor']>, 'onFilesChanged'>
type OnFilesChanged = NonNullable<WriteOptions['onFilesChanged']>

/** Hears of the files that an agent changes, beside whoever hears of them already. */
function followChanges(options: ExecutorOptions = {}, follow: OnFilesChanged): ExecutorOptions {
  // The former listener is taken from the options of the same tool, so editor and patches each
  // keep their own. It runs second, and its result is what the tool gets.
  const extend = ({ onFilesChanged }: WriteOptions = {}): WriteOptions => ({
    onFilesChanged(...change) {
      follow(...change)
      return onFilesChanged?.(...change)
    },
  })
  // The extension is spread last, or the former listener would replace the new one.
  return {
    ...options,
    editor: { ...options.editor, ...extend(options.editor) },
    applyPatch: { ...options.applyPatch, ...extend(options.applyPatch) },
  }
}

function tellErrors(write: (agentId: string) => Promise<ErrorNote | undefined> | undefined): SessionExtension {
  // Notes handed out but not confirmed, by agent, so that the model call of one agent does not
  // confirm what another was told.
  const told = new Map<string, ErrorNote>()
  return {
    name: 'analysis',
    hooks: {
      async afterTools({ snapshot: { agentId } }) {
        const note = await write(agentId)
        if (note) told.set(agentId, note)
        return note?.text
      },
      // A run that was stopped in between has not told it.
      async beforeModel({ snapshot: { agentId } }) {
        // Confirming marks the errors of this note as delivered. Until then they stay pending and
        // can be written again.
        told.get(agentId)?.confirm()
        told.delete(agentId)
      },
    },
  }
}
