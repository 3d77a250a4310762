import type { FlowboardDiagram, FlowboardNode } from '@loomdesk/ipc/areas/flowboard'
import { getNodeSize } from './diagram.ts'

type Axis = 'x' | 'y'

/** On which axis the boxes move, and which part of each comes to the common line: its begin, its middle or its end. */
const ALIGNMENTS = {
  left: ['x', 0],
  center: ['x', 0.5],
  right: ['x', 1],
  top: ['y', 0],
  middle: ['y', 0.5],
  bottom: ['y', 1],
} as const satisfies Record<string, readonly [Axis, number]>

export type Alignment = keyof typeof ALIGNMENTS

/** Moves boxes to a common line. A single box stays where it is. */
export function alignNodes(
  diagram: FlowboardDiagram,
  nodeIds: readonly string[],
  alignment: Alignment,
): FlowboardDiagram {
  const selected = select(diagram, nodeIds)
  if (selected.length < 2) return diagram
  const [axis, part] = ALIGNMENTS[alignment]
  const start = Math.min(...selected.map((node) => node.position[axis]))
  const end = Math.max(...selected.map((node) => node.position[axis] + getLength(node, axis)))
  const line = start + (end - start) * part
  return move(diagram, axis, new Map(selected.map((node) => [node, line - getLength(node, axis) * part])))
}

/** Makes the gaps between three or more boxes equal. The outermost stay. */
export function distributeNodes(diagram: FlowboardDiagram, nodeIds: readonly string[], axis: Axis): FlowboardDiagram {
  const selected = select(diagram, nodeIds).toSorted((a, b) => a.position[axis] - b.position[axis])
  const [first, last] = [selected[0], selected.at(-1)]
  if (!first || !last || selected.length < 3) return diagram
  const span = last.position[axis] + getLength(last, axis) - first.position[axis]
  const filled = selected.reduce((sum, node) => sum + getLength(node, axis), 0)
  const gap = (span - filled) / (selected.length - 1)
  let next = first.position[axis]
  const places = new Map<FlowboardNode, number>()
  for (const node of selected) {
    places.set(node, next)
    next += getLength(node, axis) + gap
  }
  return move(diagram, axis, places)
}

function select({ nodes }: FlowboardDiagram, nodeIds: readonly string[]): FlowboardNode[] {
  return nodes.filter(({ id }) => nodeIds.includes(id))
}

function getLength(node: FlowboardNode, axis: Axis): number {
  return getNodeSize(node)[axis === 'x' ? 'width' : 'height']
}

function move(diagram: FlowboardDiagram, axis: Axis, places: ReadonlyMap<FlowboardNode, number>): FlowboardDiagram {
  const nodes = diagram.nodes.map((node) => {
    const place = places.get(node)
    return place === undefined ? node : { ...node, position: { ...node.position, [axis]: place } }
  })
  return { ...diagram, nodes }
}
