import { randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import {
  formatError,
  type WorkflowDefinition,
  type WorkflowGraph,
  type WorkflowNode,
  type WorkflowStep,
  type WorkflowStepResult,
} from '@loomdesk/engine-shared'
import { isUsedUp, readCaps, readSpend, type StepOutput, type WorkflowSpend } from './workflowBudget.ts'
import { meetsCondition } from './workflowConditions.ts'

const CANCELLED = 'workflow_cancelled'

interface WorkflowRuntimeNeeds {
  /** Does one step. It gets what earlier ones have left. */
  executeStep(
    step: WorkflowStep,
    context: { previous: readonly WorkflowStepResult[]; signal: AbortSignal },
  ): Promise<StepOutput>
}

export interface WorkflowRunOptions {
  runId?: string
  /** What a run that was interrupted has done, in its order. These steps are not done again. */
  completed?: readonly WorkflowStepResult[]
  /** Tightens the limit of the workflow. */
  maxUnitsPerRun?: number
  signal?: AbortSignal
  /** Told of each step that is done, before the next one begins. */
  onStepDone?(result: WorkflowStepResult): void | Promise<void>
}

export interface WorkflowRunResult {
  runId: string
  /** The text of the last step. */
  message: string
  steps: readonly WorkflowStepResult[]
  unitsUsed: number
  tokensUsed: number
  costUsdUsed: number
  /** A limit kept it from its end. */
  budgetExhausted: boolean
  failures: readonly { stepId: string; message: string }[]
}

/** Runs workflows. Who calls it decides how a step is done. */
export function createWorkflowRuntime({ executeStep }: WorkflowRuntimeNeeds) {
  return {
    /** Rejects only when it is cancelled. */
    async run(definition: WorkflowDefinition, options: WorkflowRunOptions = {}): Promise<WorkflowRunResult> {
      const run = new WorkflowRun(definition, executeStep, options)
      await run.walk()
      return run.describe(options.runId ?? randomUUID())
    },
  }
}

/** Waits before another attempt. Fails at once when the run is cancelled. */
export async function waitForRetry(ms: number, signal?: AbortSignal): Promise<void> {
  try {
    signal?.throwIfAborted()
    if (ms > 0) await sleep(ms, undefined, signal && { signal })
  } catch (error) {
    throw new Error(CANCELLED, { cause: error })
  }
}

class WorkflowRun {
  readonly #definition: WorkflowDefinition
  readonly #executeStep: WorkflowRuntimeNeeds['executeStep']
  readonly #options: WorkflowRunOptions
  readonly #graph: WorkflowGraph
  readonly #nodes: ReadonlyMap<string, WorkflowNode>
  readonly #slots: Slots
  readonly #results: WorkflowStepResult[] = []
  /** Still to be taken over from the run before. */
  readonly #completed: WorkflowStepResult[]
  readonly #hasRun = new Set<string>()
  readonly #spend: WorkflowSpend = { units: 0, tokens: 0, costUsd: 0 }
  readonly #failures: { stepId: string; message: string }[] = []
  /** Ends what runs beside a step that has failed. */
  readonly #end = new AbortController()
  #isExhausted = false

  constructor(
    definition: WorkflowDefinition,
    executeStep: WorkflowRuntimeNeeds['executeStep'],
    options: WorkflowRunOptions,
  ) {
    this.#definition = definition
    this.#executeStep = executeStep
    this.#options = options
    this.#graph = definition.graph ?? toGraph(definition.steps)
    this.#nodes = new Map(this.#graph.nodes.map((node) => [node.id, node]))
    this.#slots = new Slots(this.#graph.limits.maxConcurrency)
    this.#completed = [...(options.completed ?? [])]
  }

  async walk(): Promise<void> {
    await this.#walkFrom(this.#graph.entry, new Set(), 1)
    if (this.#options.signal?.aborted) throw new Error(CANCELLED, { cause: this.#options.signal.reason })
  }

  describe(runId: string): WorkflowRunResult {
    const { units: unitsUsed, tokens: tokensUsed, costUsd: costUsdUsed } = this.#spend
    return {
      runId,
      message: this.#results.at(-1)?.text ?? '',
      steps: this.#results,
      unitsUsed,
      tokensUsed,
      costUsdUsed,
      budgetExhausted: this.#isExhausted,
      failures: this.#failures,
    }
  }

  get #isOver(): boolean {
    return this.#isExhausted || this.#failures.length > 0 || this.#options.signal?.aborted === true
  }

  /**
   * `ends` are the nodes that have begun this way, and those with which they go on: whoever comes there is done.
   * Answers whether the way has come to a terminal.
   */
  async #walkFrom(id: string, ends: ReadonlySet<string>, depth: number): Promise<boolean> {
    if (depth > this.#graph.limits.maxDepth) {
      this.#fail(id, `The workflow is nested more than ${this.#graph.limits.maxDepth} levels deep.`)
    }
    for (let next: string | undefined = id; next !== undefined && !ends.has(next) && !this.#isOver;) {
      const node: WorkflowNode = this.#nodes.get(next)!
      this.#hasRun.add(next)
      const isTerminal = this.#graph.terminals.includes(next)
      const following: string | undefined = isTerminal ? undefined : (node.next ?? this.#findMeeting(node))
      const isAtEnd = await this.#runNode(node, new Set([...ends, next, following ?? next]), depth + 1)
      if (isAtEnd || isTerminal) return true
      next = following
    }
    return false
  }

  /** The first node to which all ways lead that run side by side. */
  #findMeeting(node: WorkflowNode): string | undefined {
    if (node.type !== 'parallel') return undefined
    const [first = [], ...others] = node.branches.map((id) => this.#listWay(id))
    return first.find((id) => others.every((way) => way.includes(id)))
  }

  /** What follows a node, one after the other. */
  #listWay(id: string): string[] {
    const way: string[] = []
    for (let next = this.#nodes.get(id)?.next; next !== undefined && !way.includes(next);) {
      way.push(next)
      next = this.#nodes.get(next)?.next
    }
    return way
  }

  /** Answers whether nothing is to follow. */
  async #runNode(node: WorkflowNode, ends: ReadonlySet<string>, depth: number): Promise<boolean> {
    const walk = (id: string) => this.#walkFrom(id, ends, depth)
    switch (node.type) {
      case 'step':
        await this.#slots.take(() => this.#runStep(node.step))
        break
      case 'parallel':
        await Promise.all(node.branches.map(walk))
        break
      case 'pipeline':
        for (const stage of node.stages) {
          // A stage may name the next one, too.
          const others = node.stages.filter((id) => id !== stage)
          await this.#walkFrom(stage, new Set([...ends, ...others]), depth)
        }
        break
      case 'branch': {
        const target = node.cases.find(({ when }) => meetsCondition(when, this.#results))?.target ?? node.otherwise
        return target !== undefined && (await walk(target))
      }
      case 'bounded-loop':
        for (let round = 0; round < node.maxRounds && !this.#isOver; round += 1) {
          await walk(node.body)
          if (node.until !== undefined && meetsCondition(node.until, this.#results)) break
        }
        break
      case 'aggregate':
        for (const input of node.inputs) if (!this.#hasRun.has(input)) await walk(input)
        this.#join(node.id, node.inputs)
        break
    }
    return false
  }

  async #runStep(step: WorkflowStep): Promise<void> {
    const place = this.#completed.findIndex(({ stepId }) => stepId === step.id)
    const known = place === -1 ? undefined : this.#completed.splice(place, 1)[0]
    if (known) {
      this.#keep(known)
      return
    }
    if (this.#isOver) return
    const caps = readCaps(this.#definition, this.#options.maxUnitsPerRun)
    if (isUsedUp(this.#spend, caps)) {
      this.#isExhausted = true
      return
    }
    try {
      const output = await this.#attempt(step)
      const { units, tokens, costUsd } = readSpend(this.#definition, step, output, caps)
      const { id: stepId, kind } = step
      const result = { stepId, kind, text: output.text, unitsUsed: units, tokensUsed: tokens, costUsd }
      this.#keep(result)
      await this.#options.onStepDone?.(result)
    } catch (error) {
      if (!this.#signal.aborted) this.#fail(step.id, formatError(error))
    }
  }

  async #attempt(step: WorkflowStep): Promise<StepOutput> {
    const { maxAttempts, backoffMs } = this.#definition.retry
    const signal = this.#signal
    for (let attempt = 1; ; attempt += 1) {
      try {
        return await this.#executeStep(step, { previous: [...this.#results], signal })
      } catch (error) {
        if (attempt >= maxAttempts || signal.aborted) throw error
        await waitForRetry(backoffMs * attempt, signal)
      }
    }
  }

  #keep(result: WorkflowStepResult): void {
    this.#results.push(result)
    this.#spend.units += result.unitsUsed
    this.#spend.tokens += result.tokensUsed
    this.#spend.costUsd += result.costUsd
  }

  /** What the inputs have left, as the result of one step. */
  #join(id: string, inputs: readonly string[]): void {
    const results = this.#results.filter(({ stepId }) => inputs.includes(stepId))
    if (this.#isOver || results.length === 0) return
    const text = results.map((result) => `### ${result.stepId}\n${result.text}`).join('\n\n')
    this.#keep({ stepId: id, kind: 'summarize', text, unitsUsed: 0, tokensUsed: 0, costUsd: 0 })
  }

  #fail(stepId: string, message: string): void {
    this.#failures.push({ stepId, message })
    this.#end.abort()
  }

  get #signal(): AbortSignal {
    const { signal } = this.#options
    return signal ? AbortSignal.any([signal, this.#end.signal]) : this.#end.signal
  }
}

/** A list of steps, one after the other. Two of them may have the same id. */
function toGraph(steps: readonly WorkflowStep[]): WorkflowGraph {
  return {
    version: 2,
    entry: '0',
    nodes: steps.map((step, index) => ({ type: 'step', id: String(index), step, next: String(index + 1) })),
    terminals: [String(steps.length - 1)],
    limits: { maxConcurrency: 1, maxDepth: 1 },
  }
}

/** Lets only so many work at the same time. */
class Slots {
  #free: number
  readonly #waiting: (() => void)[] = []

  constructor(count: number) {
    this.#free = count
  }

  async take(work: () => Promise<void>): Promise<void> {
    if (this.#free === 0) await new Promise<void>((resolve) => this.#waiting.push(resolve))
    else this.#free -= 1
    try {
      await work()
    } finally {
      const next = this.#waiting.shift()
      if (next) next()
      else this.#free += 1
    }
  }
}
