/*
 * Logs in to and types into the page of an agent's browser with secrets from the vault. Both
 * executors read the page's HTTPS origin, peek at the secret to learn its name, ask the person,
 * and only then hand the browser a resolver, not a value. The resolver takes the origin for which
 * the browser wants the secret, and requireSame refuses one that differs from the origin the
 * person saw.
 */
import { createEvidenceRecorder } from '@loomdesk/engine-core/artifacts'
import type { BrowserExecutors } from '@loomdesk/engine-core/tools'
import { type AgentToolContext, describeToolCall } from '@loomdesk/engine-shared'
import type { BrowserManager } from '../browser/index.ts'
import { toEngineLogger } from '../platform/index.ts'
import type { World } from '../world/index.ts'
import type { AgentSecrets } from './agentSecrets.ts'
import { findAgentPlace } from './findAgentPlace.ts'

interface Needs extends Pick<World, 'approvals' | 'artifactStore' | 'log' | 'now' | 'sessions'> {
  agentSecrets: AgentSecrets
  pages: Pick<BrowserManager, 'currentHttpsOrigin' | 'loginWithSecret' | 'typeSecret'>
}

/** Enters secrets in the pages of agents, which never see them. The person is asked with the names of secret and site. */
export function createPageExecutors({ agentSecrets, approvals, sessions, pages, now, ...needs }: Needs) {
  const recordEvidence = createEvidenceRecorder(needs.artifactStore, toEngineLogger(needs.log))
  const approve = async (
    call: { toolName: string; input: object; requireConfirmation?: boolean },
    { sessionId, signal }: AgentToolContext,
  ) => {
    // The facts come from call.input, which holds the secret's name and the page, so no value
    // reaches the approval.
    const facts = describeToolCall({ owner: 'application', effects: ['network'], asks: 'itself' }, call.input)
    const answer = await approvals.approve({ ...call, sessionId, facts, signal })
    if (!answer.approved) throw new Error(answer.reason || 'The user has refused this.')
  }
  return {
    async browserLogin(input, context) {
      const { sessionId, signal } = context
      const page = await pages.currentHttpsOrigin(sessionId)
      const request = { ...findAgentPlace(sessions, sessionId), id: input.secretId, origin: page }
      const { name } = agentSecrets.peekForLogin(request)
      const shown = { secret: name, page, field: 'login' }
      // A sign-in may take several steps, for which one answer can be enough.
      await approve({ toolName: 'browser_login', input: shown, requireConfirmation: true }, context)
      const resolvers = {
        // Runs when the browser wants the value. If the person agreed to site A and the page has
        // moved to site B, requireSame throws before agentSecrets is asked.
        resolve: (origin: string) => agentSecrets.resolveForLogin({ ...request, origin: requireSame(page, origin) }),
        resolveUsername: (origin: string) =>
          agentSecrets.resolveUsernameForLogin({ ...request, origin: requireSame(page, origin) }),
      }
      return pages.loginWithSecret(sessionId, input, resolvers, signal)
    },
    async browserTypeSecret({ ref, secret, field = 'password', environment }, context) {
      const { sessionId, signal } = context
      const page = await pages.currentHttpsOrigin(sessionId)
      // In the request, ref names the secret; the ref of the input belongs to the page and goes to
      // typeSecret below.
      const request = { ...findAgentPlace(sessions, sessionId, environment), ref: secret, origin: page, field }
      const { id, name } = agentSecrets.peekForField(request)
      await approve({ toolName: 'browser_type_secret', input: { secret: name, page, field } }, context)
      // The id from the peek replaces the name the agent gave, so the secret typed is the one that
      // was shown, even if names change meanwhile.
      const resolve = (origin: string) =>
        agentSecrets.resolveForField({ ...request, ref: id, origin: requireSame(page, origin) })
      const answer = await pages.typeSecret(sessionId, { ref, field }, resolve, signal)
      const step = { action: 'type_secret', ref, field, at: now() }
      // Reached only when typing has not thrown. The step names the field, not the secret.
      await recordEvidence('browser_type_secret', context, 'steps.json', step)
      return answer
    },
  } satisfies Partial<BrowserExecutors>
}

/** The person has agreed to one site, and some secrets fit all. */
function requireSame(page: string, origin: string): string {
  if (origin !== page) throw new Error(`The page has changed to ${origin} since the user was asked. Read it again.`)
  return origin
}
