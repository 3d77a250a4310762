import type { FlowboardDiagram, FlowboardEdge, FlowboardNode, FlowboardNodeData } from '@loomdesk/ipc/areas/flowboard'
import { FLOWBOARD_ROUTINGS, FLOWBOARD_SIDES } from '@loomdesk/ipc/constants/flowboard'
import { type Edge, MarkerType, type Node, type NodeHandle, Position } from '@xyflow/react'
import { getNodeSize } from '../../../../shared/flowboards/diagram.ts'

export type BoxNode = Node<FlowboardNodeData, 'box'>

export interface Selection {
  nodes: ReadonlySet<string>
  edges: ReadonlySet<string>
}

export const POSITIONS = {
  top: Position.Top,
  right: Position.Right,
  bottom: Position.Bottom,
  left: Position.Left,
}

export const NOTHING_SELECTED: Selection = { nodes: new Set(), edges: new Set() }

/**
 * The diagram as the canvas draws it. The way back does not exist: what people do on the canvas becomes a change of the
 * diagram, so whatever they leave alone is saved as it was.
 */
export class CanvasItems {
  // What has not changed keeps its object, by which the canvas knows that it need not be drawn again.
  readonly #nodes = new WeakMap<FlowboardNode, BoxNode>()
  readonly #edges = new WeakMap<FlowboardEdge, Edge>()

  /** A box that is held stays on the canvas when it comes out of view. Without it, dragging and writing would never end. */
  listNodes({ nodes }: FlowboardDiagram, selection: Selection, held?: ReadonlySet<string>): BoxNode[] {
    return nodes.map((node) => {
      const selected = selection.nodes.has(node.id)
      const dragging = held?.has(node.id) ?? false
      const known = this.#nodes.get(node)
      if (known?.selected === selected && known.dragging === dragging) return known
      const item = { ...toCanvasNode(node, selected), dragging }
      this.#nodes.set(node, item)
      return item
    })
  }

  listEdges({ nodes, edges }: FlowboardDiagram, selection: Selection): Edge[] {
    const byId = new Map(nodes.map((node) => [node.id, node]))
    return edges.map((edge) => {
      const selected = selection.edges.has(edge.id)
      const sides = { ...findSides(byId.get(edge.source), byId.get(edge.target)), ...pickChosenSides(edge) }
      const known = this.#edges.get(edge)
      const isSame =
        known?.selected === selected &&
        known.sourceHandle === sides.sourceHandle &&
        known.targetHandle === sides.targetHandle
      if (isSame) return known
      const item = { ...toCanvasEdge(edge), ...sides, selected }
      this.#edges.set(edge, item)
      return item
    })
  }
}

/** From where a line leaves and where it arrives, as long as nobody has chosen: along the axis on which the boxes are further apart. */
export function findSides(source: FlowboardNode | undefined, target: FlowboardNode | undefined) {
  if (!source || !target) return { sourceHandle: 'bottom', targetHandle: 'top' }
  const [from, to] = [findCentre(source), findCentre(target)]
  const [dx, dy] = [to.x - from.x, to.y - from.y]
  const [isBeside, isForward] = Math.abs(dx) > Math.abs(dy) ? [true, dx >= 0] : [false, dy >= 0]
  const [start, end] = isBeside ? ['left', 'right'] : ['top', 'bottom']
  return isForward ? { sourceHandle: end, targetHandle: start } : { sourceHandle: start, targetHandle: end }
}

function findCentre(node: FlowboardNode) {
  const { width, height } = getNodeSize(node)
  return { x: node.position.x + width / 2, y: node.position.y + height / 2 }
}

/** A side that only another version knows would leave the line out of the picture. */
function pickChosenSides({ sourceHandle, targetHandle }: FlowboardEdge) {
  return { ...(isSide(sourceHandle) && { sourceHandle }), ...(isSide(targetHandle) && { targetHandle }) }
}

const isSide = (name: string | undefined) => FLOWBOARD_SIDES.some((side) => side === name)

function toCanvasNode(node: FlowboardNode, selected: boolean): BoxNode {
  const size = getNodeSize(node)
  return {
    id: node.id,
    type: 'box',
    position: node.position,
    data: node.data,
    ...size,
    // Given all this, the canvas draws no boxes that are out of sight.
    measured: size,
    handles: placeHandles(size),
    domAttributes: nameElement(node.id),
    selected,
    ariaLabel: node.data.label,
  }
}

/**
 * The canvas measures the boxes whose elements have their id in `data-id`, and forgets the places of the handles where it
 * finds none, as in pictures and from far away. Without it, what the box says stays.
 */
const nameElement = (id: string): object => ({ 'data-id': undefined, 'data-box': id })

/** The box around an element, by its id. */
export const findBoxId = (element: Element | null): string | undefined =>
  element?.closest<HTMLElement>('.react-flow__node')?.dataset['box']

function placeHandles({ width, height }: { width: number; height: number }): NodeHandle[] {
  const places = {
    top: { x: width / 2, y: 0 },
    right: { x: width, y: height / 2 },
    bottom: { x: width / 2, y: height },
    left: { x: 0, y: height / 2 },
  }
  return FLOWBOARD_SIDES.map((side) => ({
    id: side,
    type: 'source',
    position: POSITIONS[side],
    ...places[side],
    width: 0,
    height: 0,
  }))
}

function toCanvasEdge(edge: FlowboardEdge): Edge {
  const { id, source, target, routing, label, stroke, strokeWidth, dashed } = edge
  return {
    id,
    source,
    target,
    type: FLOWBOARD_ROUTINGS.some((known) => known === routing) ? routing : 'smoothstep',
    label,
    markerStart: toMarker(edge.markerStart, stroke),
    markerEnd: toMarker(edge.markerEnd, stroke),
    style: { stroke, strokeWidth, strokeDasharray: dashed ? '6 4' : undefined },
    ...(label && { ariaLabel: label }),
  }
}

function toMarker(marker: string, color = 'var(--board-line)'): Edge['markerEnd'] {
  if (marker === 'none') return undefined
  return { type: marker === 'arrow' ? MarkerType.Arrow : MarkerType.ArrowClosed, color, width: 18, height: 18 }
}
