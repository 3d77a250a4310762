import type { SessionExtension } from '@loomdesk/engine-agents'
import { SUB_AGENT_RULE } from '@loomdesk/engine-core/agents'
import { parseSubSessionId } from '@loomdesk/engine-shared'
import { describeSpendLimit, hasReachedSpendLimit, type SessionRecord } from '../sessions/index.ts'

interface Needs {
  getSession(): SessionRecord
  /** Whether the session's model may have other agents work for it. */
  mayDelegate(): boolean
}

const DELEGATION = `# Other agents
- Launch as many subagents as the work needs: parts that do not depend on each other run side by side.
- When one comes to its end, check what it did and update its plan item yourself.
- The user's own profiles are tools named \`subagent_…\`, which tool_search finds. Do not use configured profiles unless the user or the plan names one.`

const NO_DELEGATION = `# Other agents
Subagent delegation is DISABLED for this model (limit is 0). Do NOT attempt to spawn subagents.`

/** Tells the agents of a session how they work together, and stops them all where its money ends. */
export function createAgentExtension({ getSession, mayDelegate }: Needs): SessionExtension {
  return {
    name: 'agents',
    setup(api, { session }) {
      const isSubAgent = parseSubSessionId(session?.sessionId ?? '') !== null
      api.registerRule({
        id: 'agents',
        content() {
          if (isSubAgent) return SUB_AGENT_RULE
          // With Ultradesk, the coordinator's prompt explains delegation.
          if (getSession().ultraMode) return ''
          return mayDelegate() ? DELEGATION : NO_DELEGATION
        },
      })
    },
    hooks: {
      async beforeModel() {
        const record = getSession()
        if (hasReachedSpendLimit(record)) throw new Error(describeSpendLimit(record))
      },
    },
  }
}
