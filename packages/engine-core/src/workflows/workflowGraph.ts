import type { WorkflowGraph, WorkflowNode } from '@loomdesk/engine-shared'
import { readCondition } from './workflowConditions.ts'

const MAX_ROUNDS = 100

/** The nodes to which a node leads, in the order in which they are run. */
export function graphReferences(node: WorkflowNode): string[] {
  return [...listInner(node), ...(node.next === undefined ? [] : [node.next])]
}

function listInner(node: WorkflowNode): string[] {
  switch (node.type) {
    case 'parallel':
      return node.branches
    case 'pipeline':
      return node.stages
    case 'branch':
      return [...node.cases.map(({ target }) => target), ...(node.otherwise === undefined ? [] : [node.otherwise])]
    case 'bounded-loop':
      return [node.body]
    case 'aggregate':
      return node.inputs
    case 'step':
      return []
    default:
      // A newer build may know it. To leave it out would take another way than the workflow says.
      throw new Error('workflow_graph_node_unknown')
  }
}

/** The nodes that must not lead back to this one. Those inside of a loop may, and the inputs of an aggregate usually do. */
function listOnward(node: WorkflowNode): string[] {
  const comesBack = node.type === 'bounded-loop' || node.type === 'aggregate'
  return comesBack ? graphReferences({ ...node, type: 'pipeline', stages: [] }) : graphReferences(node)
}

/** Refuses a graph that no run could get through. The message is a code. */
export function validateGraph({ version, entry, nodes, terminals, limits }: WorkflowGraph): void {
  refuse(version !== 2, 'workflow_graph_version_unsupported')
  refuse(!isCount(limits.maxConcurrency) || !isCount(limits.maxDepth), 'workflow_graph_limits_invalid')
  const known = new Map(nodes.map((node) => [node.id, node]))
  refuse(known.size < nodes.length, 'workflow_graph_node_repeated')
  refuse(terminals.length === 0, 'workflow_graph_terminal_required')
  for (const node of nodes) {
    refuse(node.type === 'step' && node.step.id !== node.id, 'workflow_graph_step_mismatch')
    const isEndless = node.type === 'bounded-loop' && !(isCount(node.maxRounds) && node.maxRounds <= MAX_ROUNDS)
    refuse(isEndless, 'workflow_graph_loop_unbounded')
    for (const condition of listConditions(node)) readCondition(condition)
  }
  const references = [entry, ...terminals, ...nodes.flatMap(graphReferences)]
  refuse(!references.every((id) => known.has(id)), 'workflow_graph_reference_missing')

  const reached = new Set<string>()
  const reach = (id: string) => {
    if (reached.has(id)) return
    reached.add(id)
    for (const next of graphReferences(known.get(id)!)) reach(next)
  }
  reach(entry)
  refuse(reached.size < nodes.length, 'workflow_graph_node_unreachable')

  const finished = new Set<string>()
  const follow = (id: string, way: ReadonlySet<string>) => {
    refuse(way.has(id), 'workflow_graph_cycle')
    if (finished.has(id)) return
    const node = known.get(id)!
    for (const next of listOnward(node)) follow(next, new Set([...way, id]))
    finished.add(id)
  }
  for (const { id } of nodes) follow(id, new Set())
}

/** The code tells programs what is wrong. */
export function refuse(isWrong: boolean, code: string): void {
  if (isWrong) throw new Error(code)
}

/** The words in the result of a step by which the graph decides where to go on. */
export function listAwaitedWords({ nodes }: WorkflowGraph, stepId: string): string[] {
  const next = nodes.find(({ id }) => id === stepId)?.next
  // Whatever is read there as the last result is that of another step.
  const isFollowed = nodes.some(({ id, type }) => id === next && type === 'step')
  const read = nodes.flatMap(listConditions).map(readCondition)
  const words = read.filter(
    (condition) => condition.form === 'contains' && (condition.stepId ?? (isFollowed ? undefined : stepId)) === stepId,
  )
  return [...new Set(words.map(({ text }) => text))]
}

function listConditions(node: WorkflowNode): string[] {
  if (node.type === 'branch') return node.cases.map(({ when }) => when)
  return node.type === 'bounded-loop' && node.until !== undefined ? [node.until] : []
}

function isCount(value: number): boolean {
  return Number.isInteger(value) && value >= 1
}
