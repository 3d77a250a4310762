import { AsyncLocalStorage } from 'node:async_hooks'
import {
  createWorkflowRuntime,
  listSteps,
  type StepOutput,
  type WorkflowRunResult,
} from '@loomdesk/engine-core/workflows'
import {
  EMPTY_CONTENT_TEXT,
  formatError,
  type FailureKind,
  truncateMiddleByChars,
  type WorkflowStep,
  type WorkflowStepResult,
} from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import { language } from '@loomdesk/ipc/areas/system'
import type { openAgents } from '../agents/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { World } from '../world/index.ts'
import { textOf } from '../sessions/index.ts'
import { readVariables } from './workflowVariables.ts'
import { toNotice, toRow, type WorkflowRun, type WorkflowRunStore } from './workflowRunStore.ts'
import type { WorkflowStore } from './workflowStore.ts'
import { writeStepPrompt } from './writeStepPrompt.ts'

const LONGEST_RESULT = 20_000
const LONGEST_NAME = 80

/** Failures that pass by themselves. They pause a run, so that the work of earlier steps is not lost. */
const PASSING: readonly FailureKind[] = ['busy', 'connection']

interface Needs extends Pick<ServiceBase, 'broadcast' | 'config' | 'log' | 'now'> {
  workflows: WorkflowStore
  runs: WorkflowRunStore
  sessions: Pick<World['sessions'], 'delivery' | 'startup' | 'store' | 'transcripts'>
  agents: Pick<ReturnType<typeof openAgents>, 'runAgent'>
  artifactStore: Pick<World['artifactStore'], 'write'>
  /** Told when a session has worked a workflow off, and can go on with something else. */
  onPassed(sessionId: string): void
}

interface RunRequest {
  workflowId: string
  version: number
  sessionId: string
  /** Names a paused run, which goes on with its own copy of the workflow and its own variables. */
  runId?: string | undefined
  variables?: unknown
}

/** How a run has ended, or why it has paused, with what its steps have left. */
type RunEnd = Pick<WorkflowRun, 'error' | 'pausedBy' | 'status'> & Partial<WorkflowRunResult>

interface Work {
  sessionId: string
  stop: AbortController
  /** What becomes of the run that was interrupted. */
  end?: RunEnd
}

/** Works workflows off in sessions, one step after the other. */
export class WorkflowRunner {
  readonly #needs: Needs
  readonly #works = new Map<string, Work>()
  /** An agent may start a run in the middle of its own turn, behind which the first step has to wait. */
  readonly #runApart = AsyncLocalStorage.snapshot()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Returns as soon as the run is stored. Its end never rejects. */
  begin(request: RunRequest): { runId: string; end: Promise<RunEnd> } {
    const run = this.#needs.runs.begin(request.runId === undefined ? this.#create(request) : this.#findPaused(request))
    const { runId, sessionId } = run
    const work: Work = { sessionId, stop: new AbortController() }
    this.#works.set(runId, work)
    this.#announce(run)
    return { runId, end: this.#runApart(() => this.#workOff(run, work)) }
  }

  isAtWork(runId: string): boolean {
    return this.#works.has(runId)
  }

  isBusy(sessionId: string): boolean {
    return this.#findWork(sessionId) !== undefined
  }

  /** Answers false when nobody works the run off. */
  pause(runId: string): boolean {
    if (this.#interrupt(this.#works.get(runId), { status: 'paused', pausedBy: 'pause' })) return true
    this.#refuseElsewhere(runId)
    return false
  }

  /** Pauses the run of a session that a person has stopped. */
  pauseIn(sessionId: string): void {
    this.#interrupt(this.#findWork(sessionId), { status: 'paused', pausedBy: 'stop' })
  }

  /** Answers false when there is nothing to stop. */
  stop(runId: string): boolean {
    if (this.#interrupt(this.#works.get(runId), { status: 'cancelled' })) return true
    this.#refuseElsewhere(runId)
    const stopped = this.#needs.runs.change(runId, ({ status }) =>
      status === 'paused' ? { status: 'cancelled', pausedBy: undefined, error: undefined } : undefined,
    )
    if (stopped) this.#announce(stopped)
    return stopped !== undefined
  }

  #refuseElsewhere(runId: string): void {
    if (this.#needs.runs.get(runId)?.status !== 'running') return
    throw localizedError('Another LoomDesk process works this off. Stop it there.', 'sessionRefusal.ownedElsewhere')
  }

  #findWork(sessionId: string): Work | undefined {
    return [...this.#works.values()].find((work) => work.sessionId === sessionId)
  }

  #interrupt(work: Work | undefined, end: RunEnd): boolean {
    if (!work) return false
    // Who stops one that is about to pause does not want it to go on later.
    if (!work.end || end.status === 'cancelled') work.end = end
    work.stop.abort()
    return true
  }

  #create({ workflowId, version, sessionId, variables }: RunRequest): WorkflowRun {
    const { now, sessions, workflows } = this.#needs
    if (!sessions.store.rawRecord(sessionId)) throw localizedError('Unknown session', 'sessionRefusal.unknown')
    const definition = workflows.get(workflowId, version)
    if (!definition) {
      throw localizedError(`There is no version ${version} of a workflow "${workflowId}".`, 'workflows.missing')
    }
    return {
      runId: crypto.randomUUID(),
      sessionId,
      definition,
      variables: readVariables(variables),
      status: 'running',
      results: [],
      createdAt: now(),
      updatedAt: now(),
    }
  }

  #findPaused({ runId = '', sessionId }: RunRequest): WorkflowRun {
    const run = this.#needs.runs.get(runId)
    if (run?.sessionId === sessionId && (run.status === 'paused' || run.status === 'running')) return run
    throw localizedError('This run of a workflow is over.', 'workflows.isOver')
  }

  async #workOff(run: WorkflowRun, work: Work): Promise<RunEnd> {
    const { broadcast, log, onPassed, runs, sessions } = this.#needs
    const { runId, sessionId } = run
    const end = await this.#walk(run, work)
    this.#works.delete(runId)
    // An application that ends pauses the run, and the next start resumes it.
    if (sessions.startup.isEnding) return end
    try {
      const { status, pausedBy, error } = end
      const ended = runs.change(runId, () => ({ status, pausedBy, error, owner: undefined }))
      if (ended) this.#announce(ended)
      if (ended && status === 'passed') onPassed(sessionId)
      if (ended && status === 'failed') {
        broadcast({ kind: 'log', sessionId, payload: { source: 'workflow', ...toNotice(ended) } })
      }
    } catch (error) {
      log.error({ err: error, sessionId, runId }, 'The end of a workflow could not be stored')
    }
    return end
  }

  async #walk(run: WorkflowRun, work: Work): Promise<RunEnd> {
    const { runs, now } = this.#needs
    const runtime = createWorkflowRuntime({
      executeStep: (step, context) => this.#executeStep(run, work, step, context),
    })
    try {
      const result = await runtime.run(run.definition, {
        runId: run.runId,
        completed: run.results,
        signal: work.stop.signal,
        onStepDone: (done) => {
          const stored = runs.change(run.runId, ({ results }) => ({
            results: [...results, { ...done, endedAt: now() }],
          }))
          if (stored) this.#announce(stored)
        },
      })
      const [failure] = result.failures
      if (failure) return { ...result, status: 'failed', error: failure.message }
      if (!result.budgetExhausted) return { ...result, status: 'passed' }
      const { message } = localizedError('The workflow has used up what it may.', 'workflows.usedUp')
      return { ...result, status: 'failed', error: message }
    } catch (error) {
      return work.end ?? { status: 'failed', error: formatError(error) }
    }
  }

  async #executeStep(
    run: WorkflowRun,
    work: Work,
    step: WorkflowStep,
    { previous, signal }: { previous: readonly WorkflowStepResult[]; signal: AbortSignal },
  ): Promise<StepOutput> {
    const { config, runs } = this.#needs
    const { definition, runId } = run
    const steps = listSteps(definition)
    const place = { position: steps.indexOf(step) + 1, name: nameStep(step) }
    const begun = runs.change(runId, () => ({ step: place }))
    if (begun) this.#announce(begun)
    // The session keeps its own profile and model: where others are wanted, another agent works for it.
    const isDelegated = step.kind === 'delegate' || [definition.profileId, definition.modelId].some(isOwnChoice)
    const prompt = writeStepPrompt({ run, step, previous, language: config.get(language) ?? 'es', isDelegated })
    const output = isDelegated
      ? await this.#delegate(run, work, step, prompt, signal)
      : await this.#speak(run, work, { ...place, count: steps.length }, prompt, signal)
    if (!output.text.trim()) {
      const { name } = place
      throw localizedError(`El paso "${step.id}" no dejó respuesta legible.`, 'workflows.noAnswer', { name })
    }
    return { ...output, text: await this.#shorten(run, step, output.text) }
  }

  /** Has the session's own agent do a step, in its conversation. */
  async #speak(
    { sessionId }: WorkflowRun,
    work: Work,
    labelValues: { position: number; count: number; name: string },
    prompt: string,
    signal: AbortSignal,
  ): Promise<StepOutput> {
    const { sessions } = this.#needs
    const turn = await sessions.delivery
      .runTurn(sessionId, { prompt, label: 'workflows.step', labelValues }, signal)
      .catch((error: unknown) => this.#pauseFor(work, signal, error))
    const { end, text, failure, tokensIn, tokensOut, costUsd } = turn
    if (end === 'stopped') return this.#pauseFor(work, signal)
    if (end === 'failed' && isPassing(failure?.kind)) return this.#pauseFor(work, signal, new Error(text))
    if (end !== 'done') throw new Error(text || 'The agent was stopped before it had finished.')
    return { text: text.trim() || (await this.#readLastWords(sessionId)), tokensUsed: tokensIn + tokensOut, costUsd }
  }

  async #delegate(
    { definition, sessionId }: WorkflowRun,
    work: Work,
    step: WorkflowStep,
    task: string,
    signal: AbortSignal,
  ): Promise<StepOutput> {
    const [profile, modelId] = [definition.profileId, definition.modelId].map((id) =>
      isOwnChoice(id) ? id : undefined,
    )
    const order = { task, title: nameStep(step), profile, model: modelId === undefined ? undefined : { modelId } }
    const end = await this.#needs.agents
      .runAgent(sessionId, order, signal)
      .catch((error: unknown) => this.#pauseFor(work, signal, error))
    const { status, resultText = '', errorMessage, failureKind, tokensIn, tokensOut, costUsd } = end
    if (status === 'cancelled') return this.#pauseFor(work, signal)
    const failure = new Error(errorMessage ?? resultText)
    if (isPassing(failureKind)) return this.#pauseFor(work, signal, failure)
    if (status !== 'completed') throw failure
    return { text: resultText, tokensUsed: tokensIn + tokensOut, costUsd }
  }

  /** Pauses the run instead of failing its step. Without an error, somebody has stopped the agent. */
  #pauseFor(work: Work, signal: AbortSignal, error?: unknown): never {
    // Otherwise the run ends already, perhaps with another step that has failed.
    if (!signal.aborted) {
      const reason = error === undefined ? { pausedBy: 'stop' as const } : describeFailure(error)
      this.#interrupt(work, { status: 'paused', ...reason })
    }
    throw new Error('The step was not finished.', { cause: error })
  }

  /** An agent may have said all before its last tools. */
  async #readLastWords(sessionId: string): Promise<string> {
    const messages = await this.#needs.sessions.transcripts.readMessages(sessionId)
    const opening = messages.findLastIndex(({ metadata }) => metadata?.label === 'workflows.step')
    const answers = messages.slice(opening + 1).filter(({ role }) => role === 'assistant')
    return answers.map(textOf).findLast((text) => text !== '' && text !== EMPTY_CONTENT_TEXT) ?? ''
  }

  /** Each later step reads it. What is cut stays with the session. */
  async #shorten({ runId, sessionId }: WorkflowRun, { id }: WorkflowStep, text: string): Promise<string> {
    if (text.length <= LONGEST_RESULT) return text
    const { artifactId } = await this.#needs.artifactStore.write({
      sessionId,
      ownerId: `workflow:${runId}`,
      toolCallId: `step:${id}`,
      mimeType: 'text/markdown',
      retention: 'checkpoint',
      caption: `Workflow step ${id}`,
      presentation: 'render',
      content: text,
    })
    return truncateMiddleByChars(
      text,
      LONGEST_RESULT,
      () => `\n[... ${text.length} characters in total. Read them with read_attachment and the id ${artifactId} ...]\n`,
    )
  }

  #announce(run: WorkflowRun): void {
    this.#needs.broadcast({ kind: 'workflow-run-updated', sessionId: run.sessionId, payload: toRow(run) })
  }
}

const describeFailure = (error: unknown) => ({ pausedBy: 'failure' as const, error: formatError(error) })

function isPassing(kind: FailureKind | undefined): boolean {
  return PASSING.some((passing) => passing === kind)
}

/** "session" stands for what the session has. */
function isOwnChoice(id: string): boolean {
  return id !== 'session'
}

function nameStep({ objective }: WorkflowStep): string {
  const [line = ''] = objective.trim().split('\n')
  return line.length > LONGEST_NAME ? `${line.slice(0, LONGEST_NAME - 1).toWellFormed()}…` : line
}
