import type { WorkflowGraph, WorkflowNode, WorkflowStep } from '@loomdesk/engine-shared/browser'
import { isRecord, parseJson } from '@loomdesk/engine-shared/browser'
import type { WorkflowRow, WorkflowSaveInput } from '@loomdesk/ipc/areas/workflow'

/** What a person writes of a workflow. */
export interface WorkflowFields {
  name: string
  steps: readonly WorkflowStep[]
  /** As JSON. It takes the place of the steps. */
  graph: string
  /** Takes the place of both. */
  script: string
}

const STEP_REQUESTS = 20

export function readFields(row?: WorkflowRow): WorkflowFields {
  const { name = '', steps = [createStep([])], graph } = row ?? {}
  return { name, steps, graph: graph ? writeGraph(graph) : '', script: '' }
}

export function createStep(others: readonly { id: string }[], maxIterations = STEP_REQUESTS): WorkflowStep {
  return { id: findFreeId(others, others.length + 1), kind: 'implement', objective: '', maxIterations }
}

/** A graph that somebody still writes. Nothing when it cannot be read yet. */
export function readGraph(text: string): WorkflowGraph | undefined {
  const graph = parseJson(text)
  const isGraph = isRecord(graph) && Array.isArray(graph.nodes) && graph.nodes.every(isNode)
  return isGraph ? (graph as unknown as WorkflowGraph) : undefined
}

function isNode(node: unknown): boolean {
  if (!isRecord(node) || typeof node.id !== 'string') return false
  return node.type !== 'step' || (isRecord(node.step) && typeof node.step.objective === 'string')
}

export const writeGraph = (graph: WorkflowGraph) => JSON.stringify(graph, null, 2)

export function listStepNodes({ nodes }: WorkflowGraph): Extract<WorkflowNode, { type: 'step' }>[] {
  return nodes.filter((node) => node.type === 'step')
}

/** The new step comes first, so that it never stands beside the way. */
export function prependWorkflowStep(graph: WorkflowGraph): WorkflowGraph {
  const id = findFreeId(graph.nodes, graph.nodes.length + 1)
  const step: WorkflowStep = { id, kind: 'inspect', objective: '', maxIterations: 5 }
  return { ...graph, nodes: [{ type: 'step', id, step, next: graph.entry }, ...graph.nodes], entry: id }
}

/** Whether a step still lacks what is to be done. */
export function isUnfinished({ graph, script }: WorkflowFields): boolean {
  const parsed = script.trim() === '' ? readGraph(graph) : undefined
  return parsed !== undefined && listStepNodes(parsed).some(({ step }) => step.objective.trim() === '')
}

/** What is sent to be saved. A new workflow is known by its name from then on. */
export function toInput({ name, steps, graph, script }: WorkflowFields, row?: WorkflowRow): WorkflowSaveInput {
  const parsed = script.trim() === '' ? readGraph(graph) : undefined
  const written = parsed ? listStepNodes(parsed).map(({ step }) => step) : steps
  return {
    id: row?.id ?? toId(name),
    version: row?.version ?? 1,
    name: name.trim(),
    profileId: 'session',
    modelId: 'session',
    steps: written.filter(({ objective }) => objective.trim() !== ''),
    ...(parsed && { graph: parsed }),
    ...(script.trim() !== '' && { script: script.trim() }),
    maxUnitsPerRun: null,
    ...(!row && { isNew: true }),
  }
}

function toId(name: string): string {
  const plain = name.normalize('NFD').replaceAll(/\p{M}/gu, '').toLowerCase()
  // A name may be a picture alone.
  return plain.replaceAll(/[^\p{L}\p{N}]+/gu, '-').replaceAll(/^-|-$/g, '') || 'workflow'
}

function findFreeId(others: readonly { id: string }[], first: number): string {
  let number = first
  while (others.some(({ id }) => id === `step-${number}`)) number += 1
  return `step-${number}`
}
