/*
 * Checks how the fields of a workflow become the input for saving, and how a graph gets a new
 * first step. Both tests share one step and a graph that holds it alone.
 */
import type { WorkflowGraph } from '@loomdesk/engine-shared/browser'
import { expect, test } from 'vitest'
import { isUnfinished, prependWorkflowStep, readFields, toInput, writeGraph } from './workflowFields.ts'

const step = { id: 'inicio', kind: 'inspect', objective: 'Look', maxIterations: 5 } as const
const graph: WorkflowGraph = {
  version: 2,
  entry: 'inicio',
  nodes: [{ type: 'step', id: 'inicio', step }],
  terminals: ['inicio'],
  limits: { maxConcurrency: 1, maxDepth: 8 },
}
const row = { id: 'clean', version: 2, name: 'Clean', modelId: 'session', steps: [step], maxUnitsPerRun: null }

test('a new workflow is known by its name, and each edit begins with its own version', () => {
  // Accents, signs and outer blanks test the id: the marks go, each run of other characters turns
  // into a hyphen, and those at the ends are cut, which leaves limpialo-ya. The step with a blank
  // objective is dropped.
  const fields = { ...readFields(), name: ' Límpialo, ¡ya! ', steps: [step, { ...step, id: 'empty', objective: ' ' }] }
  expect(toInput(fields)).toMatchObject({ id: 'limpialo-ya', version: 1, isNew: true, steps: [step] })
  // An emoji is neither a letter nor a number, so nothing is left of it and the id falls back to
  // workflow.
  expect(toInput({ ...fields, name: '🚀' })).toMatchObject({ id: 'workflow', name: '🚀' })
  const edited = { ...row, maxRunsPerSchedule: 20 }
  expect(toInput(readFields(edited), edited)).toMatchObject({ id: 'clean', version: 2, steps: [step] })
  expect(toInput({ ...fields, graph: writeGraph(graph), script: ' agent() ' })).toMatchObject({ script: 'agent()' })
  expect(toInput({ ...fields, graph: writeGraph(graph), script: ' agent() ' })).not.toHaveProperty('graph')
})

test('a new first step leads to the old one, and has to say what it does', () => {
  const longer = prependWorkflowStep(graph)
  expect(longer).toMatchObject({ entry: 'step-2', nodes: [{ id: 'step-2', next: 'inicio' }, { id: 'inicio' }] })
  // The number starts at the count of nodes plus one: step-2 after one node, step-3 after two.
  expect(prependWorkflowStep(longer).entry).toBe('step-3')
  const fields = { ...readFields(), graph: writeGraph(longer) }
  expect([isUnfinished(fields), isUnfinished({ ...fields, graph: writeGraph(graph) })]).toEqual([true, false])
})
