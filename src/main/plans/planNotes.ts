import { isCompactionSummary } from '@loomdesk/engine-core/sessions'
import { isRecord } from '@loomdesk/engine-shared'
import type { PlanAuto } from '@loomdesk/ipc/areas/plan'
import { isOpen } from '../../shared/plans/planGraph.ts'
import type { SessionManager, SessionNote } from '../sessions/index.ts'
import { isUnplanned } from './judgeGoal.ts'
import type { PlanStore } from './planStore.ts'
import type { PlanViews } from './planViews.ts'
import { LONGEST_EDITED_PLAN, PLAN_HEADERS, renderGoal, renderPlanBriefly } from './renderPlan.ts'
import { REQUEST_FOR_TASKS } from './writeContinuation.ts'

interface Needs {
  store: PlanStore
  views: PlanViews
  sessions: Pick<SessionManager, 'engine' | 'store' | 'turnLog'>
  readAuto(sessionId: string): PlanAuto
}

/** In the session's metadata: the revision that a person has made and the agent has not heard of. */
const EDITED_PLAN = 'editedPlanRevision'

const ALIGN = 'Align your work with this current plan state (use `plan_update` to reflect further changes):'

/** Tells agents of their plan what the conversation does not: people change it, and summaries leave it out. */
export class PlanNotes {
  readonly #needs: Needs
  /** The end time of the last interrupted turn of which the agent has been told, by session. */
  readonly #heardCuts = new Map<string, number>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** A person has changed the plan on which the session works. */
  markEdited(sessionId: string, revision: number): void {
    this.#needs.sessions.store.setSessionMetadata(sessionId, { [EDITED_PLAN]: revision })
  }

  async read(sessionId: string, isFromPerson: boolean): Promise<SessionNote | undefined> {
    const revision = this.#readEdit(sessionId)
    // What the application itself has to say names the next tasks, or is not worth a turn without news.
    if (!isFromPerson && revision === undefined) return undefined
    const { store, views, readAuto } = this.#needs
    const plan = store.getPlan(views.getKey(sessionId))
    const { goal } = readAuto(sessionId)
    const isPursued = goal !== undefined && goal.verdict !== 'met'
    const hasWork = plan.items.some(isOpen)
    const cut = hasWork ? this.#findCut(sessionId) : undefined
    const known = hasWork || isPursued ? await this.#readConversation(sessionId) : []
    const isKnown = (words: string) => known.some((text) => text.includes(words))

    const parts: string[] = []
    if (revision !== undefined) parts.push(ALIGN, renderPlanBriefly(plan, LONGEST_EDITED_PLAN))
    else if (cut !== undefined) parts.push(ALIGN, renderPlanBriefly(plan))
    // The first message is for a plan that the person has just made, or starts a project's with all of its tasks.
    else if (hasWork && known.length > 0 && !PLAN_HEADERS.some(isKnown))
      parts.push('You share this plan with the user:', renderPlanBriefly(plan))
    if (isPursued && !isKnown(renderGoal(goal))) {
      parts.push(renderGoal(goal), ...(isUnplanned(goal, plan.items) ? [REQUEST_FOR_TASKS] : []))
    }
    if (parts.length === 0) return undefined
    return {
      text: parts.join('\n\n'),
      form: cut !== undefined ? 'interruptedTurn' : revision === undefined ? 'note' : 'editedPlan',
      confirm: () => {
        if (cut !== undefined) this.#heardCuts.set(sessionId, cut)
        // Meanwhile, the person may have changed it again.
        if (revision !== undefined && this.#readEdit(sessionId) === revision) {
          this.#needs.sessions.store.setSessionMetadata(sessionId, { [EDITED_PLAN]: undefined })
        }
      },
    }
  }

  forget(sessionId: string): void {
    this.#heardCuts.delete(sessionId)
  }

  #readEdit(sessionId: string): unknown {
    return this.#needs.sessions.store.rawRecord(sessionId)?.metadata?.[EDITED_PLAN]
  }

  /** When the last turn ended, if it did so before the agent had come to its end. */
  #findCut(sessionId: string): number | undefined {
    const { end, endedAt } = this.#needs.sessions.turnLog.read(sessionId).at(-1) ?? {}
    const isCut = (end === 'stopped' || end === 'closed') && this.#heardCuts.get(sessionId) !== endedAt
    return isCut ? endedAt : undefined
  }

  /** The texts of the conversation that the model still gets, which begin with the last summary. */
  async #readConversation(sessionId: string): Promise<string[]> {
    const messages = await this.#needs.sessions.engine.engine.readMessages(sessionId)
    const live = messages.slice(Math.max(0, messages.findLastIndex(isCompactionSummary)))
    return live.flatMap(({ content }) => listTexts(content))
  }
}

/** The texts in the content of a message or of a tool result. */
function listTexts(content: unknown): string[] {
  if (typeof content === 'string') return [content]
  if (!Array.isArray(content)) return []
  return content.flatMap((block) => {
    if (!isRecord(block)) return []
    return listTexts(block.type === 'tool_result' ? block.content : block.text)
  })
}
