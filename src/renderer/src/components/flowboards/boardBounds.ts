/*
 * Measures how far a diagram reaches by the positions and sizes of its boxes; lines are not
 * counted.
 */
import type { FlowboardDiagram } from '@loomdesk/ipc/areas/flowboard'
import { getNodeSize } from '../../../../shared/flowboards/diagram.ts'

/** The smallest rectangle around all boxes. */
export function findBounds({ nodes }: Pick<FlowboardDiagram, 'nodes'>) {
  const boxes = nodes.map((node) => ({ ...node.position, ...getNodeSize(node) }))
  const x = Math.min(...boxes.map((box) => box.x))
  const y = Math.min(...boxes.map((box) => box.y))
  const width = Math.max(...boxes.map((box) => box.x + box.width)) - x
  const height = Math.max(...boxes.map((box) => box.y + box.height)) - y
  // Without boxes, the minimum is Infinity and the maximum -Infinity, so zeros are answered
  // instead.
  return boxes.length === 0 ? { x: 0, y: 0, width: 0, height: 0 } : { x, y, width, height }
}
