import { planChannels, type PlanEdit, type PlanSummary } from '@loomdesk/ipc/areas/plan'
import { serve } from '../ipc/index.ts'
import type { PermissionGate } from '../permissions/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager, SessionModule } from '../sessions/index.ts'
import { PlanStore } from './planStore.ts'
import { createPlanTools } from './planTools.ts'
import { renderPlanForModel } from './renderPlan.ts'
import { validateAttachmentOps } from './validateAttachments.ts'

interface Needs extends ServiceBase {
  sessions: Pick<SessionManager, 'resolveFolder' | 'store'>
  permissions: Pick<PermissionGate, 'requirePermission'>
}

/** In the session's metadata: the revision that a person has made and the agent has not heard of. */
const EDITED_PLAN = 'editedPlanRevision'

/** Opens the plans that agents and people keep together. */
export function openPlans(needs: Needs) {
  const { sessions, permissions, broadcast } = needs
  const store = new PlanStore(needs)
  const announce = (summary: PlanSummary) =>
    broadcast({ kind: 'session-work-updated', sessionId: summary.sessionId, payload: summary })

  const checkAttachments = async (sessionId: string, edits: PlanEdit[]) => {
    if (!edits.some(({ attachments }) => attachments)) return edits
    const folder = sessions.resolveFolder(sessionId)
    if (folder === '') throw new Error('Select a project folder before attaching files.')
    return validateAttachmentOps(folder, edits)
  }

  const sessionModule: SessionModule = {
    tools: () => createPlanTools({ store, announce }),
    readNotes(sessionId) {
      const readRevision = () => sessions.store.rawRecord(sessionId)?.metadata?.[EDITED_PLAN]
      const revision = readRevision()
      if (revision === undefined) return undefined
      return {
        text: describeEdit(store.getPlan(sessionId)),
        confirm() {
          // Meanwhile, the person may have changed it again.
          if (readRevision() === revision) sessions.store.setSessionMetadata(sessionId, { [EDITED_PLAN]: undefined })
        },
      }
    },
    removal: {
      name: 'plan',
      async remove(sessionIds) {
        for (const id of sessionIds) await store.deletePlan(id)
      },
    },
  }
  return {
    sessionModule,
    channels: serve(planChannels, {
      'session:planGet': ({ sessionId }) => store.getPlan(sessions.store.requireRecord(sessionId).id),
      async 'session:planUserEdit'({ sessionId, ops, reason }) {
        sessions.store.requireRecord(sessionId)
        if (ops.some(({ agent }) => agent !== undefined)) {
          await permissions.requirePermission('project:assign-agent', sessionId)
        }
        const summary = await store.userEdit(sessionId, await checkAttachments(sessionId, ops), reason)
        sessions.store.setSessionMetadata(sessionId, { [EDITED_PLAN]: summary.currentRevision })
        announce(summary)
        return summary
      },
      async 'session:planStartAnew'({ sessionId }) {
        const summary = await store.startAnew(sessions.store.requireRecord(sessionId).id)
        announce(summary)
        return summary
      },
    }),
  }
}

function describeEdit(summary: PlanSummary): string {
  return [
    '--- System note: the user edited the plan ---',
    'The user changed the shared Diva Dudevuv plan from the UI since your last turn.',
    'Align your work with this current plan state (use `plan_update` to reflect further changes):',
    '',
    renderPlanForModel(summary),
    '--- End system note ---\n\n',
  ].join('\n')
}
