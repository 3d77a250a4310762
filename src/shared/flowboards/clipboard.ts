import type { FlowboardDiagram, FlowboardEdge, FlowboardNode } from '@loomdesk/ipc/areas/flowboard'
import { createId, FLOWBOARD_STEP } from './diagram.ts'

export interface FlowboardCut {
  nodes: readonly FlowboardNode[]
  edges: readonly FlowboardEdge[]
}

interface Pasted {
  diagram: FlowboardDiagram
  /** The new boxes, in the order of those that were copied. */
  nodeIds: string[]
}

/** Leaves out lines that end at a box which is not copied. */
export function copyItems(
  diagram: FlowboardDiagram,
  nodeIds: readonly string[],
  edgeIds: readonly string[],
): FlowboardCut {
  const [nodes, edges] = [new Set(nodeIds), new Set(edgeIds)]
  return {
    nodes: diagram.nodes.filter(({ id }) => nodes.has(id)),
    edges: diagram.edges.filter(({ id, source, target }) => edges.has(id) && nodes.has(source) && nodes.has(target)),
  }
}

export function pasteItems(
  diagram: FlowboardDiagram,
  cut: FlowboardCut,
  { offsetX = FLOWBOARD_STEP, offsetY = FLOWBOARD_STEP } = {},
): Pasted {
  const ids = new Map(cut.nodes.map(({ id }) => [id, createId('n')]))
  const findEnd = (edge: FlowboardEdge, end: 'source' | 'target') => {
    const id = ids.get(edge[end])
    if (id === undefined) throw new Error(`La conexión ${edge.id} del recorte apunta a un nodo fuera del recorte`)
    return id
  }
  const nodes = cut.nodes.map((node) => ({
    ...node,
    id: ids.get(node.id)!,
    position: { x: node.position.x + offsetX, y: node.position.y + offsetY },
  }))
  const edges = cut.edges.map((edge) => ({
    ...edge,
    id: createId('e'),
    source: findEnd(edge, 'source'),
    target: findEnd(edge, 'target'),
  }))
  return {
    diagram: { ...diagram, nodes: [...diagram.nodes, ...nodes], edges: [...diagram.edges, ...edges] },
    nodeIds: [...ids.values()],
  }
}

export function duplicateItems(
  diagram: FlowboardDiagram,
  nodeIds: readonly string[],
  edgeIds: readonly string[],
): Pasted {
  return pasteItems(diagram, copyItems(diagram, nodeIds, edgeIds))
}
