/*
 * Checks how workflows are validated, registered, put into prompts, compiled from scripts and run.
 * The helpers build on each other: `define` gives a whole definition, `graphOf` puts a graph into
 * one, and `run` validates it and then executes it with steps that answer from a table. The ids
 * handed to those steps are noted in order, so the tests of graphs compare which way was taken.
 */
import type { WorkflowDefinition, WorkflowGraph, WorkflowNode, WorkflowStepKind } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import {
  buildStepPrompt,
  compileWorkflowScript,
  createWorkflowRuntime,
  InMemoryWorkflowRegistry,
  meetsCondition,
  validateWorkflow,
  waitForRetry,
  type WorkflowRunOptions,
} from './index.ts'

const step = (id: string, kind: WorkflowStepKind = 'inspect') => ({ id, kind, objective: `Do ${id}`, maxIterations: 5 })
/**
 * One attempt without backoff means that a failing step ends a run at once, unless a test sets
 * `retry` itself.
 */
const define = (changes: Partial<WorkflowDefinition> = {}): WorkflowDefinition => ({
  id: 'release',
  version: 1,
  name: 'Release',
  profileId: 'session',
  modelId: 'session',
  steps: [step('look'), step('change', 'implement'), step('check', 'review')],
  budget: { maxRunsPerSchedule: 20, maxUnitsPerRun: null },
  retry: { maxAttempts: 1, backoffMs: 0 },
  ...changes,
})

const node = (id: string, next?: string): WorkflowNode => ({ type: 'step', id, step: step(id), next })
/**
 * The order of the nodes matters: the first is the entry, and the last is the terminal unless
 * others are named. The runtime follows the graph, so the three default steps stay in the
 * definition without being run.
 */
const graphOf = (nodes: WorkflowNode[], terminals = [nodes.at(-1)!.id], limits = { maxConcurrency: 4, maxDepth: 8 }) =>
  define({ graph: { version: 2, entry: nodes[0]!.id, nodes, terminals, limits } satisfies WorkflowGraph })

/** Runs a workflow whose steps answer as given, or with their id. */
async function run(definition: WorkflowDefinition, answers: Record<string, string> = {}, options?: WorkflowRunOptions) {
  validateWorkflow(definition)
  const done: string[] = []
  const runtime = createWorkflowRuntime({
    async executeStep({ id }) {
      done.push(id)
      // Only text is answered, with no count of tokens. The last test relies on that.
      return { text: answers[id] ?? id }
    },
  })
  // `done` has only the steps that were really executed, while `steps` also has results taken over
  // from an earlier run and those joined by an aggregate.
  return { ...(await runtime.run(definition, options)), done }
}

// The cycle is made of nodes that are all known and reachable, because those checks come first and
// would otherwise give their own code. The unknown type is noticed when the references of the
// nodes are collected. "Always" fails because conditions are case-sensitive.
test.each<[string, Partial<WorkflowDefinition>]>([
  ['workflow_id_and_positive_version_required', { version: 1.5, name: '' }],
  ['workflow_identity_required', { modelId: ' ' }],
  ['workflow_steps_out_of_bounds', { steps: [] }],
  ['workflow_step_iterations_out_of_bounds', { steps: [{ ...step('a'), maxIterations: 101 }] }],
  ['workflow_run_budget_required', { budget: { maxRunsPerSchedule: 1, maxUnitsPerRun: 0 } }],
  ['workflow_retry_attempts_out_of_bounds', { retry: { maxAttempts: 11, backoffMs: 0 } }],
  ['workflow_graph_reference_missing', graphOf([node('a', 'gone')])],
  ['workflow_graph_node_unreachable', graphOf([node('a'), node('b')])],
  ['workflow_graph_cycle', graphOf([node('a', 'b'), node('b', 'a')])],
  ['workflow_graph_node_unknown', graphOf([node('a', 'b'), { type: 'gate', id: 'b' } as unknown as WorkflowNode])],
  [
    'no permitida: "Always"',
    graphOf([{ type: 'branch', id: 'a', cases: [{ when: 'Always', target: 'b' }] }, node('b')]),
  ],
])('a workflow that cannot be run is refused: %s', (reason, changes) => {
  expect(() => validateWorkflow(define(changes))).toThrow(reason)
})

test('versions of a workflow stand side by side, and stay as they were registered', () => {
  // Version 2 is registered first, so the expected order comes from sorting and not from
  // insertion.
  const registry = new InMemoryWorkflowRegistry([define({ version: 2 }), define()])
  registry.get({ workflowId: 'release', version: 1 })!.name = 'Changed'
  expect(registry.list('release').map(({ version, name }) => [version, name])).toEqual([
    [1, 'Release'],
    [2, 'Release'],
  ])
  expect(() => registry.register(define())).toThrow('workflow_version_already_registered')
})

test('conditions look for words in what steps have left', () => {
  const result = { kind: 'review', tokensUsed: 0, costUsd: 0, unitsUsed: 1 } as const
  const results = [
    { ...result, stepId: 'look', text: 'approved' },
    { ...result, stepId: 'check', text: 'refused' },
  ]
  // Without a step id only the last result counts. "approved" was left by `look`, not by `check`,
  // so it is found only when `look` is named. The spaces around "always" are trimmed.
  const conditions = [' always ', 'has-results', 'contains:refused', 'contains:approved', 'step:look:contains:approved']
  expect(conditions.map((condition) => meetsCondition(condition, results))).toEqual([true, true, true, false, true])
  expect(meetsCondition('contains:x', [])).toBe(false)
  // The first has no text after the colon, and at least one character is needed. In the second,
  // the id would have to contain a colon, which ends an id.
  for (const condition of ['contains:', 'step:a:b:contains:x']) {
    expect(() => meetsCondition(condition, results)).toThrow(`no permitida: "${condition}"`)
  }
})

test('a step is asked for in the language of the person, with what the others have left', () => {
  const definition = define()
  const previous = [
    { stepId: 'look', kind: 'inspect', text: 'Seen.', tokensUsed: 0, costUsd: 0, unitsUsed: 1 },
  ] as const
  const prompt = { definition, step: definition.steps[1]!, previous, variables: { branch: 'main' } }
  expect(buildStepPrompt(prompt)).toBe(
    'Workflow "Release" — paso 2 de 3.\nTipo de paso: implement.\nObjetivo: Do change\nbranch: main\n\n## Lo que dejaron los pasos anteriores\n\n### look (inspect)\nSeen.',
  )
  expect(buildStepPrompt({ ...prompt, previous: [], language: 'en' })).toMatch(
    /step 2 of 3\.\nKind of step: implement\./,
  )
})

test('a script is a list of agents, and says where it is wrong', () => {
  // The script itself contains escaped quotes and a real line break inside a string; both have to
  // survive in the objectives.
  const { steps, graph } = compileWorkflowScript(' agent("inspect", "read \\"it\\"") |\n agent("review", "say\nso") ')
  expect(steps).toMatchObject([
    { id: 'script-step-1', objective: 'read "it"' },
    { id: 'script-step-2', kind: 'review', objective: 'say\nso' },
  ])
  expect(graph).toMatchObject({ entry: 'script-step-1', terminals: ['script-step-2'] })
  expect(() => compileWorkflowScript(' ')).toThrow('must contain at least one agent')
  // Agents are joined by "|". Without it, the second one counts as trailing input.
  expect(() => compileWorkflowScript('agent("inspect", "a") agent("inspect", "b")')).toThrow(
    'unexpected trailing input',
  )
  expect(() => compileWorkflowScript('agent("run", "a")')).toThrow('Unknown kind of step "run" at position 0')
})

// `try` runs three times, as its text never contains "never" and `maxRounds` is 3. The text of
// `left` has no "no", so `choice` falls back to `yes`. The aggregate then runs only `late`,
// because `left` has already run, and joins both texts. It is no step itself, so `end` is missing
// from `done`.
test('a graph takes the way that the results decide', async () => {
  const definition = graphOf(
    [
      { type: 'pipeline', id: 'all', stages: ['loop', 'sides', 'choice'], next: 'end' },
      { type: 'bounded-loop', id: 'loop', body: 'try', maxRounds: 3, until: 'contains:never' },
      node('try'),
      { type: 'parallel', id: 'sides', branches: ['left', 'right'] },
      node('left'),
      node('right'),
      { type: 'branch', id: 'choice', cases: [{ when: 'step:left:contains:no', target: 'no' }], otherwise: 'yes' },
      node('no'),
      node('yes'),
      { type: 'aggregate', id: 'end', inputs: ['left', 'late'] },
      node('late'),
    ],
    ['end'],
  )
  const { done, steps, failures } = await run(definition, { left: 'all is well' })
  expect(done).toEqual(['try', 'try', 'try', 'left', 'right', 'yes', 'late'])
  expect(steps.at(-1)).toMatchObject({ stepId: 'end', text: '### left\nall is well\n\n### late\nlate' })
  expect(failures).toEqual([])
})

// Reaching a terminal inside a branch ends the whole way, so `more` is skipped although it is the
// branch's `next`. In the third case `sides` has no `next`: the ways are [more, end] and [end], so
// they meet at `end`, which runs once after both. The stage `look` also stops before `sides`, its
// sibling stage, which would otherwise run twice. A plain list uses positions as node ids, so
// equal step ids do not collide.
test.each<[string, WorkflowDefinition, string[]]>([
  [
    'a way that ends early goes on nowhere',
    graphOf([
      { type: 'branch', id: 'choice', cases: [{ when: 'always', target: 'end' }], next: 'more' },
      node('more', 'end'),
      node('end'),
    ]),
    ['end'],
  ],
  [
    'ways that meet again do what follows once',
    graphOf([
      { type: 'parallel', id: 'sides', branches: ['left', 'right'], next: 'end' },
      node('left', 'end'),
      node('right', 'end'),
      node('end'),
    ]),
    ['left', 'right', 'end'],
  ],
  [
    'they also do where only they themselves lead there',
    graphOf([
      { type: 'pipeline', id: 'all', stages: ['look', 'sides'] },
      node('look', 'sides'),
      { type: 'parallel', id: 'sides', branches: ['left', 'right'] },
      node('left', 'more'),
      node('more', 'end'),
      node('right', 'end'),
      node('end'),
    ]),
    ['look', 'left', 'right', 'more', 'end'],
  ],
  [
    'two steps of a list may have the same id',
    define({ steps: [step('look'), step('change'), step('look')] }),
    ['look', 'change', 'look'],
  ],
])('%s', async (_, definition, order) => {
  expect((await run(definition)).done).toEqual(order)
})

test('a run goes on behind what was done, and ends at its limit, at a failure and when it is cancelled', async () => {
  const completed = (await run(define({ steps: [step('look')] }))).steps
  // `look` is taken over from the earlier results without being executed.
  expect((await run(define(), {}, { completed })).done).toEqual(['change', 'check'])
  // The limit is checked before a step begins, so the third is not started once two have used it
  // up.
  expect(await run(define(), {}, { maxUnitsPerRun: 2 })).toMatchObject({
    done: ['look', 'change'],
    budgetExhausted: true,
  })

  const attempts: string[] = []
  const failing = createWorkflowRuntime({
    async executeStep({ id }) {
      attempts.push(id)
      if (id === 'change') throw new Error('No way')
      return { text: id }
    },
  })
  const twice = define({ retry: { maxAttempts: 2, backoffMs: 1 } })
  // Two attempts leave a single failure, and the run resolves with it instead of rejecting.
  // `check` is not begun, since a failure ends the way.
  expect((await failing.run(twice)).failures).toEqual([{ stepId: 'change', message: 'No way' }])
  expect(attempts).toEqual(['look', 'change', 'change'])

  const stop = new AbortController()
  const stopped = createWorkflowRuntime({
    async executeStep() {
      // Aborting from within the step means the signal is already set when the error is caught. No
      // second attempt follows, though two are allowed, and the run rejects as cancelled rather
      // than listing a failure.
      stop.abort()
      throw new Error('Stopped')
    },
  })
  await expect(stopped.run(twice, { signal: stop.signal })).rejects.toThrow('workflow_cancelled')
  // The signal is aborted beforehand, so this rejects at once and does not wait for the minute.
  await expect(waitForRetry(60_000, stop.signal)).rejects.toThrow('workflow_cancelled')
  // With a limit on tokens, a step that does not say how many it used becomes a failure of the
  // run.
  const measured = define({ budget: { maxRunsPerSchedule: 1, maxUnitsPerRun: null, maxTokensPerRun: 9 } })
  expect((await run(measured)).failures[0]?.message).toContain('no ha dicho cuántos tokens')
})
