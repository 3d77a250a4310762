/*
 * Builds two tools that move a conversation into plan mode and out of it again. Both first make
 * sure that the calling session is the root one, then compare its recorded mode. Going in switches
 * the mode directly, while coming out gathers the stored plan and the local changes, puts them
 * before a person and waits. The mode changes only after a valid answer, so every error on the way
 * out leaves the session planning.
 */
import type { SessionToolFamily } from '@loomdesk/engine-core/tool-index'
import { createTool, describeToolCall, findRootSession, type ToolDeclaration } from '@loomdesk/engine-shared'
import { z } from 'zod'
import type { ApprovalGate } from '../approvals/index.ts'
import { gitService } from '../git/index.ts'
import type { SessionManager } from '../sessions/index.ts'
import type { PlanStore } from './planStore.ts'
import type { PlanViews } from './planViews.ts'
import { renderPlanForPeople } from './renderPlan.ts'

/** About 2,000 lines. Whoever wants to see more has the list of changes. */
const MAX_DIFF_LENGTH = 100_000

interface Needs {
  store: PlanStore
  views: PlanViews
  approvals: Pick<ApprovalGate, 'approve'>
  sessions: Pick<SessionManager, 'changes' | 'store'>
}

/**
 * With "itself", the question comes from the tool's own execute, which passes this same
 * declaration on to describe the call.
 */
const asking: ToolDeclaration = { owner: 'application', effects: [], asks: 'itself', waitsForPerson: true }

/** The tools with which an agent begins to plan without changing anything, and asks to carry its plan out. */
export function createPlanModeTools({ store, views, approvals, sessions }: Needs): SessionToolFamily['tools'] {
  const requireChat = (sessionId: string) => {
    if (findRootSession(sessionId) === sessionId) return sessions.store.requireRecord(sessionId)
    throw new Error('Only the agent of the conversation itself can change its mode.')
  }
  return [
    createTool({
      name: 'enter_plan_mode',
      description:
        'Go over to plan mode, where you look into a task and plan it, and can change nothing until the user has seen the plan. For large or risky work that the user did not plan with you.',
      inputSchema: z.object({}),
      declaration: { owner: 'application', effects: [], asks: 'always' },
      maxRetries: 0,
      async execute(_, { sessionId }) {
        const { mode: previousMode } = requireChat(sessionId)
        if (previousMode === 'plan') return { mode: 'plan', changed: false }
        sessions.changes.setMode(sessionId, 'plan')
        return { mode: 'plan', previousMode, changed: true }
      },
    }),
    createTool({
      name: 'exit_plan_mode',
      description:
        'End plan mode, once your plan is complete and you are ready to carry it out. The user sees the plan that you have written with plan_update, and decides.',
      inputSchema: z.object({}),
      declaration: asking,
      maxRetries: 0,
      async execute(_, { sessionId, signal }) {
        const { mode, metadata, environmentId, workspaceRoot } = requireChat(sessionId)
        if (mode !== 'plan') return { mode, changed: false }
        const plan = renderPlanForPeople(store.getPlan(views.getKey(sessionId)).items)
        // Thrown before anyone is asked, so the agent can write the plan and call again.
        if (plan === '') throw new Error('The plan is empty. Write it with plan_update, for the user decides about it.')
        // The diff stays undefined outside the local environment, just as it does for a folder
        // without a repository.
        const input = {
          previousMode: metadata?.planPreviousMode ?? 'ask',
          plan,
          diff: environmentId === 'local' ? await readDiff(workspaceRoot) : undefined,
        }
        const facts = describeToolCall(asking, input)
        const answer = await approvals.approve({ sessionId, toolName: 'exit_plan_mode', input, facts, signal })
        if (!answer.approved) throw new Error(answer.reason || 'Exiting plan mode was denied.')
        const { selection } = answer
        // Approval alone is not enough: a missing or different selection throws too, and setMode
        // below gets one of these two values.
        if (selection !== 'ask' && selection !== 'auto') {
          throw new Error('Exiting plan mode requires choosing ask or auto.')
        }
        // The person's selection counts here, not previousMode: with "auto" before and "ask"
        // selected, the session goes on in "ask".
        sessions.changes.setMode(sessionId, selection)
        return { mode: selection, changed: true }
      },
    }),
  ]
}

/** Nothing where there is no repository, or too much has changed. */
async function readDiff(folder: string): Promise<string | undefined> {
  if (!(await gitService.isRepo(folder))) return undefined
  const { diff = '' } = await gitService.readChanges(folder)
  // Exactly 100,000 characters pass whole; 100,001 are cut to the first 100,000, followed by a
  // line break and "…".
  return diff.length > MAX_DIFF_LENGTH ? `${diff.slice(0, MAX_DIFF_LENGTH)}\n…` : diff
}
