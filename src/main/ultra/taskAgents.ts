/*
 * Runs one agent for one phase of a plan's task and turns its end into a verdict or an error.
 * `run` chooses the agent, starts it, records what it used and only then judges how it ended. An
 * `Interruption` stands for ends that say nothing about the task, such as a stopped or ended
 * session, and a plain error for failures of the agent. The runs of a session share one abort
 * controller, which stays aborted after `stop` until `allow` drops it. An implementation leaves a
 * note of its agent behind, which `recordDoer` later moves into the plan.
 */
import type { openAgents } from '../agents/index.ts'
import type { openPlans, PlanExecution } from '../plans/index.ts'
import type { World } from '../world/index.ts'
import { chooseAgent } from './chooseAgent.ts'
import type { TaskWorkspaces } from './taskWorkspaces.ts'
import { Interruption, type UltraDispatch } from './ultraPlanCoordinator.ts'
import { readUltraVerdict, type UltraVerdict } from './ultraVerdict.ts'

interface Needs extends Pick<World, 'listAgents' | 'now' | 'providers' | 'sessions'> {
  agents: Pick<ReturnType<typeof openAgents>, 'runAgent'>
  plans: Pick<ReturnType<typeof openPlans>, 'recordExecution'>
  workspaces: Pick<TaskWorkspaces, 'findCopied' | 'findPlace'>
  /** The session has ended, or does so with the application. */
  hasEnded(sessionId: string): boolean
  isPaused(sessionId: string): boolean
}

const COPY_RULES = `You work in a copy of the user's repository, which has a branch of its own. Your changes are brought to the user's branch once they are approved.
- Files that git ignores are missing here, such as installed packages and local settings. Install what you need. Ignored files are not brought back.
- Other agents work at the same time, and use the same ports and databases.
- Never use \`git stash\` or \`git config\`, and install no git hooks: the user's repository shares them.`

const REVIEW_RULES = `Change nothing in the files of the project, and leave none behind: what you leave goes to the user together with the task, though nobody has reviewed it. Undo what your tests write there, unless git ignores it. Ask for changes instead of making them.`

/** Runs the agents that do the tasks of plans, and those that review them. */
export class TaskAgents {
  readonly #needs: Needs
  /** Ends the agents of a session. */
  readonly #stops = new Map<string, AbortController>()
  /** Who has done what is under review, by assignment. */
  readonly #doers = new Map<string, PlanExecution['ran']>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  stop(sessionId: string): void {
    this.#stops.get(sessionId)?.abort()
  }

  /** Lets agents start again in a session that was stopped. */
  allow(sessionId: string): void {
    // A controller that is still live must stay: running agents listen to it, and without its
    // entry `stop` could no longer reach them.
    if (this.#stops.get(sessionId)?.signal.aborted) this.#stops.delete(sessionId)
  }

  /** Runs one agent, and reads its verdict. */
  async run(order: UltraDispatch): Promise<UltraVerdict> {
    const { agents, hasEnded, isPaused, listAgents, now, plans, providers, sessions, workspaces } = this.#needs
    const { sessionId, assignment, item, phase, prompt, prepareCopy } = order
    const record = sessions.store.requireRecord(sessionId)
    const agent = chooseAgent(record, item, { providers, profiles: listAgents(sessionId), now: now() })
    const { name, providerId, modelId, effort } = agent
    // Agents side by side share this controller, so one stop ends them all. An aborted one is
    // taken up again on purpose: a run that begins between `stop` and `allow` gets a signal that
    // is already aborted.
    const stop = this.#stops.get(sessionId) ?? new AbortController()
    this.#stops.set(sessionId, stop)
    // Asked before the run, since the prompt has to carry the rules for copies before
    // `prepareCopy` is called.
    const usesCopy = (await workspaces.findCopied(record)) !== undefined
    const end = await agents
      .runAgent(
        sessionId,
        {
          task: [prompt, usesCopy && COPY_RULES, phase === 'review' && REVIEW_RULES].filter(Boolean).join('\n\n'),
          title: item.title,
          profile: name === 'session' ? undefined : name,
          model: { providerId, modelId, reasoningEffort: effort },
          ultraAssignmentId: assignment.assignmentId,
          // Passed as a function, so that nothing is prepared until the runner asks for it. The
          // place is undefined where the assignment has no copy.
          prepareCopy: async () => workspaces.findPlace(await prepareCopy()),
        },
        stop.signal,
      )
      .catch((error: unknown) => {
        // The signal decides, not the kind of error: whatever fails after a stop counts as an
        // interruption, with the error kept as its cause.
        throw stop.signal.aborted ? new Interruption('The session was stopped.', { cause: error }) : error
      })
    const { status, resultText = '', errorMessage, tokensIn, tokensOut, costUsd, startedAt, endedAt = now() } = end
    if (hasEnded(sessionId)) throw new Interruption('The session has ended.')
    const usage = { inputTokens: tokensIn, outputTokens: tokensOut, ...(costUsd !== undefined && { costUsd }) }
    // Comes before the status is looked at, so that failed and cancelled runs count towards the
    // plan's usage too.
    await plans.recordExecution(sessionId, { id: item.id, usage })
    if (phase === 'implementation') {
      // The session's own agent is no profile, so nothing is kept for it and `recordDoer` writes
      // nothing. A review leaves the entry alone, and a repeated implementation replaces it.
      const ran = name === 'session' ? undefined : { agent: name, model: modelId, effort }
      this.#doers.set(assignment.assignmentId, ran)
    }
    this.#measure(sessionId, agent, { tokens: tokensOut, durationMs: endedAt - startedAt, costUsd })
    if (status === 'cancelled') {
      // A cancelled run is the task's own failure only if the session goes on: no stop, no pause,
      // and its engine still started.
      throw stop.signal.aborted || isPaused(sessionId) || !sessions.engines.isStarted(sessionId)
        ? new Interruption('The session was stopped.')
        : new Error('The user has stopped the agent.')
    }
    if (status !== 'completed') throw new Error(errorMessage ?? 'The agent has failed.')
    return readUltraVerdict(resultText, phase)
  }

  /**
   * Notes in the plan who has done a task. Until its end, the plan names the model that is wanted, by which the next
   * agent is chosen.
   */
  async recordDoer(sessionId: string, itemId: string, assignmentId = ''): Promise<void> {
    // Read and removed in one go, so a second call for the same assignment records nothing. The
    // usage is zero because `run` has already recorded the real one.
    const ran = this.#doers.get(assignmentId)
    this.#doers.delete(assignmentId)
    const usage = { inputTokens: 0, outputTokens: 0, costUsd: 0 }
    if (ran) await this.#needs.plans.recordExecution(sessionId, { id: itemId, usage, ran })
  }

  /** Notes how fast a model is, and whether anybody knows what it costs. */
  #measure(
    sessionId: string,
    { providerId, modelId, billable }: { providerId: string; modelId: string; billable: boolean },
    { tokens, durationMs, costUsd }: { tokens: number; durationMs: number; costUsd: number | undefined },
  ): void {
    const key = `${providerId}/${modelId}`
    this.#needs.sessions.store.update(sessionId, ({ ultraPerformance = {} }) => {
      // Tokens and time are summed rather than averaged, so long runs weigh more. With 100 tokens
      // in 2 seconds and then 500 in 4, the model stands at 600 in 6, which is 100 a second.
      const known = ultraPerformance[key] ?? { tokens: 0, durationMs: 0 }
      const measured = { tokens: known.tokens + tokens, durationMs: known.durationMs + durationMs }
      // The mark is set where a billable run produced tokens without a known cost. Nothing here
      // takes it back, so one such run is enough.
      return {
        ultraPerformance: { ...ultraPerformance, [key]: measured },
        ...(billable && tokens > 0 && costUsd === undefined && { ultraUnpricedUsage: true }),
      }
    })
  }
}
