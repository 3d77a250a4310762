/*
 * Adapts the application's session store to the interface through which the engine handles side
 * questions. A new side question becomes an ordinary session record that works in its parent's
 * workspace and is marked as a side question, and its metadata is what later identifies it.
 */
import type { SideQuestionStore } from '@loomdesk/engine-core/side-questions'
import type { SessionManager } from '../sessions/index.ts'

/** Keeps side questions among the application's sessions, where people see them. */
export function createSideQuestionStore({ store, creation, changes }: SessionManager): SideQuestionStore {
  return {
    get(sessionId) {
      const record = store.rawRecord(sessionId)
      if (!record) return undefined
      const { workspaceRoot, metadata } = record
      // Provider and model come as a pair, either both from the record or both from the default,
      // so that a model is not combined with another provider.
      const { providerId: provider = '', modelId: model = '' } = record.modelId
        ? record
        : (creation.getDefaultModel() ?? {})
      const permissions = { enableTools: true, enableSpawn: false, enableSquads: false }
      return { sessionId, cwd: workspaceRoot, workspaceRoot, provider, model, metadata, ...permissions }
    },
    create({ sessionId, parentSessionId = '', provider, model, metadata }) {
      const parent = store.requireRecord(parentSessionId)
      const { projectPath, environmentId, workspaceRoot, workspaceRoots, workspaceIsolation, origin } = parent
      const draft = creation.draft({
        sessionId,
        projectPath,
        environmentId,
        providerId: provider,
        modelId: model,
        kind: 'session',
        // The agent that answers a side question only reads.
        mode: 'plan',
        startedBy: origin,
      })
      // Spread after the draft, so the parent's workspace wins over whatever the draft has chosen.
      const place = { workspaceRoot, workspaceRoots, workspaceIsolation }
      creation.add({ ...draft, ...place, marks: { sideQuestion: true }, metadata })
    },
    updateStatus(sessionId, status) {
      const state = status === 'failed' ? 'error' : 'completed'
      // Looks at the newest state, not at an earlier copy: a session that is running, for example,
      // keeps its state. An idle one becomes 'error' after 'failed' and 'completed' after any
      // other status.
      changes.update(sessionId, (newest) => (newest.state === 'idle' ? { state } : undefined))
    },
  }
}
