/*
 * Edits a flowboard diagram as a plain value: the editing functions take a diagram and return a
 * new one, and leave the given one as it was. What is set on boxes and lines passes through
 * `change`, which tells undefined from null, and the defaults are then laid under the result.
 * Checks come before the new diagram is put together, so a refused edit throws and leaves nothing
 * half done. The order of `nodes` is also the order in which boxes lie above each other, with the
 * last on top.
 */
import type {
  FlowboardDiagram,
  FlowboardEdge,
  FlowboardNode,
  FlowboardNodeData,
  FlowboardPoint,
} from '@loomdesk/ipc/areas/flowboard'
import {
  FLOWBOARD_MARKERS,
  FLOWBOARD_ROUTINGS,
  FLOWBOARD_SHAPE_ORDER,
  FLOWBOARD_SHAPES,
  FLOWBOARD_SIDES,
} from '@loomdesk/ipc/constants/flowboard'
import { isFlowboardIconId } from '@loomdesk/ipc/constants/flowboardIcons'

/** Sets the fields that it names. Null takes a value away, and undefined leaves it as it is. */
type Changes<T> = { [Field in keyof T]?: T[Field] | null }

/**
 * Position takes no null, as a box cannot be without a place. Null for width or height gives the
 * box back the size of its shape.
 */
export interface NodeChanges {
  position?: FlowboardPoint
  width?: number | null
  height?: number | null
  data?: Changes<FlowboardNodeData>
}

/**
 * The intersection makes the position required again, though it is optional among the changes.
 */
export type NewNode = NodeChanges & { id?: string; position: FlowboardPoint }

type EdgeStyle = Omit<FlowboardEdge, 'id' | 'source' | 'target'>

/**
 * An end can move to another box but cannot be taken away, so its type has no null.
 */
export type EdgeChanges = Changes<EdgeStyle> & { source?: string; target?: string }

export type NewEdge = Changes<EdgeStyle> & { id?: string; source: string; target: string }

/** How far a box moves aside where another one stands, and a copy from its original. */
export const FLOWBOARD_STEP = 24

export function createEmptyDiagram(): FlowboardDiagram {
  return { nodes: [], edges: [] }
}

/** The new box lies above all others. */
export function createNode(
  diagram: FlowboardDiagram,
  { id = createId('n'), position, width, height, data = {} }: NewNode,
): { diagram: FlowboardDiagram; node: FlowboardNode } {
  refuseUnknownIcon(data.icon)
  if (diagram.nodes.some((node) => node.id === id)) throw new Error(`Ya hay un nodo con el id ${id}`)
  // Passing the size through `change` leaves out a width or height that is missing or null, so the
  // box does not get such a key at all.
  const node = change<FlowboardNode>({ id, position, data: changeData(DEFAULT_DATA, data) }, { width, height })
  return { diagram: { ...diagram, nodes: [...diagram.nodes, node] }, node }
}

export function updateNode(
  diagram: FlowboardDiagram,
  nodeId: string,
  { data = {}, ...changes }: NodeChanges,
): FlowboardDiagram {
  refuseUnknownIcon(data.icon)
  refuseMissingNode(diagram, nodeId)
  // `data` is merged on its own. If it went through `change` with the rest, naming just a fill
  // would replace the whole of it and lose the label and the shape.
  const nodes = diagram.nodes.map((node) =>
    node.id === nodeId ? { ...change(node, changes), data: changeData(node.data, data) } : node,
  )
  return { ...diagram, nodes }
}

/** Deletes boxes with the lines that end at them. */
export function deleteNodes(diagram: FlowboardDiagram, nodeIds: readonly string[]): FlowboardDiagram {
  const gone = new Set(nodeIds)
  return {
    ...diagram,
    nodes: diagram.nodes.filter(({ id }) => !gone.has(id)),
    edges: diagram.edges.filter(({ source, target }) => !gone.has(source) && !gone.has(target)),
  }
}

export function bringToFront(diagram: FlowboardDiagram, nodeId: string): FlowboardDiagram {
  // For an unknown id `chosen` is empty, and the order stays as it is.
  const [chosen, others] = partition(diagram.nodes, nodeId)
  return { ...diagram, nodes: [...others, ...chosen] }
}

export function sendToBack(diagram: FlowboardDiagram, nodeId: string): FlowboardDiagram {
  const [chosen, others] = partition(diagram.nodes, nodeId)
  return { ...diagram, nodes: [...chosen, ...others] }
}

/** Draws a line between two boxes, which may have others between them. */
export function connectNodes(
  diagram: FlowboardDiagram,
  { id = createId('e'), source, target, ...style }: NewEdge,
): { diagram: FlowboardDiagram; edge: FlowboardEdge } {
  refuseEnds(diagram, source, target)
  if (diagram.edges.some((edge) => edge.id === id)) throw new Error(`Ya hay una conexión con el id ${id}`)
  const edge = changeEdge({ id, source, target, ...DEFAULT_STYLE }, style)
  return { diagram: { ...diagram, edges: [...diagram.edges, edge] }, edge }
}

export function updateEdge(diagram: FlowboardDiagram, edgeId: string, changes: EdgeChanges): FlowboardDiagram {
  const edge = diagram.edges.find(({ id }) => id === edgeId)
  if (!edge) throw new Error(`No hay ninguna conexión con el id ${edgeId}`)
  const changed = changeEdge(edge, changes)
  // The ends are checked with the changes applied, so that a new target is compared with the
  // source that stays: a line from n0 to n1 that gets the target n0 is refused as a loop. Changes
  // that name neither end skip this, so a line whose box is gone can still get another label.
  if (changes.source ?? changes.target) refuseEnds(diagram, changed.source, changed.target)
  return { ...diagram, edges: diagram.edges.map((other) => (other === edge ? changed : other)) }
}

export function deleteEdges(diagram: FlowboardDiagram, edgeIds: readonly string[]): FlowboardDiagram {
  return { ...diagram, edges: diagram.edges.filter(({ id }) => !edgeIds.includes(id)) }
}

export function setViewport(
  diagram: FlowboardDiagram,
  viewport: NonNullable<FlowboardDiagram['viewport']>,
): FlowboardDiagram {
  return { ...diagram, viewport }
}

/** Leaves out lines that no longer join two boxes. */
export function withoutLooseEdges(diagram: FlowboardDiagram): FlowboardDiagram {
  // `mergeAgentDiagram` relies on this as its last step, since it merges boxes and lines
  // separately and a line can outlast its box there.
  const ids = new Set(diagram.nodes.map(({ id }) => id))
  return { ...diagram, edges: diagram.edges.filter(({ source, target }) => ids.has(source) && ids.has(target)) }
}

/** The wanted place, or the next one down to the right of it where no box begins. */
export function findFreePosition(
  { nodes }: FlowboardDiagram,
  wanted: FlowboardPoint,
  step = FLOWBOARD_STEP,
): FlowboardPoint {
  // With a step of 24, a box at 10 blocks both 0 and 24, being 10 and 14 away, but not 48. Two
  // tries are then just enough to get from 0 to 48.
  const isTaken = ({ x, y }: FlowboardPoint) =>
    nodes.some(({ position }) => Math.abs(position.x - x) < step && Math.abs(position.y - y) < step)
  let { x, y } = wanted
  // Each box is in the way twice at most. Very far out the step is lost in rounding, and there is no free place.
  for (let tries = 2 * nodes.length; tries > 0 && isTaken({ x, y }); tries--) {
    x += step
    y += step
  }
  return { x, y }
}

/** The size in which the box is drawn. */
export function getNodeSize({ data, width, height }: FlowboardNode): { width: number; height: number } {
  // A shape that is not in the list is measured as a rectangle. Width and height fall back
  // separately, so a box can have one of its own and take the other from its shape.
  const shape = FLOWBOARD_SHAPE_ORDER.find((name) => name === data.shape) ?? 'rectangle'
  const { defaultWidth, defaultHeight } = FLOWBOARD_SHAPES[shape]
  return { width: width ?? defaultWidth, height: height ?? defaultHeight }
}

/** What of a diagram nobody could draw with this version, in words. What a later version has left is no reason to refuse it. */
export function findUnknownValues({ nodes, edges }: FlowboardDiagram): string[] {
  // A set, so that several boxes with the same unknown shape are named once.
  const unknown = new Set<string>()
  const check = (what: string, value: string | undefined, known: readonly string[]) => {
    // A field that is absent is not reported.
    if (value !== undefined && !known.includes(value)) unknown.add(`${what} "${value}"`)
  }
  for (const { data } of nodes) {
    check('shape', data.shape, FLOWBOARD_SHAPE_ORDER)
    if (data.icon !== undefined && !isFlowboardIconId(data.icon)) unknown.add(`icon "${data.icon}"`)
  }
  for (const edge of edges) {
    check('side', edge.sourceHandle, FLOWBOARD_SIDES)
    check('side', edge.targetHandle, FLOWBOARD_SIDES)
    check('routing', edge.routing, FLOWBOARD_ROUTINGS)
    check('marker', edge.markerStart, FLOWBOARD_MARKERS)
    check('marker', edge.markerEnd, FLOWBOARD_MARKERS)
    if (edge.source === edge.target) unknown.add(`line from a box to itself, "${edge.id}"`)
  }
  return [...unknown]
}

/** Short, since agents read and write it again and again. */
export function createId(prefix: 'n' | 'e'): string {
  // Five random bytes make ten hex digits. The padding keeps the length fixed: the byte 10 becomes
  // 0a and not a. Nothing here compares the id with those in use; `createNode` and `connectNodes`
  // do that.
  const bytes = crypto.getRandomValues(new Uint8Array(5))
  return `${prefix}-${Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')}`
}

/**
 * Lies under the data of a box whenever it is created or updated, so a label or shape taken away
 * with null comes back as the default.
 */
const DEFAULT_DATA = { label: '', shape: 'rectangle' }

const DEFAULT_STYLE = { routing: 'smoothstep', markerStart: 'none', markerEnd: 'arrowclosed' }

function changeData(data: FlowboardNodeData, changes: Changes<FlowboardNodeData>): FlowboardNodeData {
  return { ...DEFAULT_DATA, ...change(data, changes) }
}

/**
 * An update also fills in a routing or marker that the line lacked. Null for the routing brings
 * back smoothstep, while null for the label just removes it.
 */
function changeEdge(edge: FlowboardEdge, changes: EdgeChanges): FlowboardEdge {
  return { ...DEFAULT_STYLE, ...change(edge, changes) }
}

/**
 * Undefined has to go before the merge, or it would overwrite the current value. Null has to stay
 * until after it, so that it replaces the value and is then filtered out with its key. So `{
 * width: 50 }` changed by `{ width: null, height: undefined }` becomes an empty object.
 */
function change<T extends object>(item: T, changes: Changes<T>): T {
  const given = Object.entries(changes).filter(([, value]) => value !== undefined)
  const fields = Object.entries({ ...item, ...Object.fromEntries(given) })
  return Object.fromEntries(fields.filter(([, value]) => value !== null)) as T
}

/**
 * Both halves keep their order, so moving one box to the front or back does not shuffle the rest.
 */
function partition(nodes: readonly FlowboardNode[], nodeId: string): [FlowboardNode[], FlowboardNode[]] {
  return [nodes.filter(({ id }) => id === nodeId), nodes.filter(({ id }) => id !== nodeId)]
}

function refuseEnds(diagram: FlowboardDiagram, source: string, target: string): void {
  refuseMissingNode(diagram, source)
  refuseMissingNode(diagram, target)
  if (source === target) throw new Error('Un nodo no se puede conectar consigo mismo')
}

function refuseMissingNode({ nodes }: FlowboardDiagram, id: string): void {
  if (!nodes.some((node) => node.id === id)) throw new Error(`No hay ningún nodo con el id ${id}`)
}

/**
 * Null and undefined pass, since they remove or keep an icon and name no new one.
 */
function refuseUnknownIcon(icon: string | null | undefined): void {
  if (typeof icon === 'string' && !isFlowboardIconId(icon)) throw new Error(`Flowboards have no icon "${icon}"`)
}
