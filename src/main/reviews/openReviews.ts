/*
 * Starts a new session that reviews the work of an existing one. The source session has to pass
 * its checks first, then the subject is settled, and only then is the review drafted, stored and
 * given its first turn. A refusal up to that point therefore leaves no empty session behind.
 */
import { localizedError } from '@loomdesk/ipc'
import { reviewChannels } from '@loomdesk/ipc/areas/review'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { language } from '@loomdesk/ipc/areas/system'
import { makeTitle } from '../agents/index.ts'
import { serve } from '../ipc/index.ts'
import type { openPlans } from '../plans/index.ts'
import type { World } from '../world/index.ts'
import { refuseBeyondSpendLimit } from '../sessions/index.ts'
import { findReviewedChanges } from './reviewedChanges.ts'

interface Needs extends Pick<World, 'config' | 'providers' | 'sessions'> {
  plans: Pick<ReturnType<typeof openPlans>, 'getPlan'>
}

/** Opens what lets several agents look through the changes of a session. */
export function openReviews({ config, plans, providers, sessions }: Needs) {
  async function start(sourceId: string, scope: string): Promise<SessionSummary> {
    const { creation, delivery, store } = sessions
    const source = store.requireRecord(sourceId)
    const { projectPath, projectId, environmentId, workspaceRoot, workspaceRoots, workspaceIsolation } = source
    const { providerId, modelId, mode } = source
    refuseBeyondSpendLimit(source)
    if (!providerId || !modelId) throw localizedError('DOVEROVODER_MODEL_REQUIRED', 'review.modelRequired')
    // Only a limit of exactly 0 refuses, because the request tells the model to hand parts to
    // other agents.
    if (providers.getModelMaxSubagents(providerId, modelId) === 0) {
      throw localizedError('DOVEROVODER_AGENTS_DISABLED', 'review.agentsDisabled')
    }
    // Only finished tasks count: their titles are compared with commit messages when nothing is
    // uncommitted.
    const titles = plans.getPlan(sourceId).items.flatMap(({ status, title }) => (status === 'done' ? title : []))
    // The channel trims the scope, so one of mere spaces is empty here, too. With a scope given,
    // git is not asked, and a folder without a repository will do.
    const subject = scope === '' ? await findReviewedChanges(sessions.resolveFolder(sourceId), titles) : scope
    const name = makeTitle({ task: scope || source.title })
    const draft = creation.draft({
      projectPath,
      projectId,
      environmentId,
      providerId,
      modelId,
      kind: 'session',
      title: `${config.get(language) === 'es' ? 'Revisión' : 'Review'}: ${name}`,
      // Plan mode allows no other agents.
      mode: mode === 'plan' ? 'ask' : mode,
      startedBy: source.origin,
    })
    // The review gets the same workspace as its source, so its agents read the files that the diff
    // was taken from.
    const place = { workspaceRoot, workspaceRoots, workspaceIsolation }
    const review = creation.add({ ...draft, ...place, metadata: { doverOvoderSourceSessionId: sourceId } })
    await delivery.startTurn(review.id, {
      prompt: `${REQUEST}\n\n${subject}`,
      label: 'review.opening',
      labelValues: { subject: name },
    })
    return review
  }
  return {
    channels: serve(reviewChannels, {
      'session:startDoverOvoder': ({ sessionId, scope }) => start(sessionId, scope.trim()),
    }),
  }
}

const REQUEST = `Review the following thoroughly, and change nothing.
- Give its parts and its risks (wrong results, lost data, security, missing tests) to several agents at once, each with \`readOnly: true\` and without a copy of its own.
- Check what they report against the code yourself, and drop what does not hold.
- Report what is left, the worst first, each with its file and line, what goes wrong and how to repair it.`
