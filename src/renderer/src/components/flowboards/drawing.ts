/*
 * Turns what a person does on a canvas into new diagrams and hands them to the open board. An edit
 * reads the current diagram from the board, builds a changed copy and passes it to draw; the
 * selection, the label being written and the held boxes live in stores of their own beside it.
 * Dragging, resizing and writing a label span many draws, so they open a gesture on the board and
 * close it through #release. The clipboard belongs to the module, which is how a copy gets from
 * one board to another.
 */
import type { FlowboardDiagram, FlowboardPoint } from '@loomdesk/ipc/areas/flowboard'
import { FLOWBOARD_SHAPES, type FLOWBOARD_SHAPE_ORDER } from '@loomdesk/ipc/constants/flowboard'
import type { Connection, EdgeChange, NodeChange } from '@xyflow/react'
import { createContext, useContext } from 'react'
import { copyItems, duplicateItems, type FlowboardCut, pasteItems } from '../../../../shared/flowboards/clipboard.ts'
import {
  connectNodes,
  createEmptyDiagram,
  createNode,
  deleteEdges,
  deleteNodes,
  findFreePosition,
  updateNode,
} from '../../../../shared/flowboards/diagram.ts'
import { Store } from '../../store/index.ts'
import { type BoxNode, NOTHING_SELECTED, type Selection } from './canvasItems.ts'
import type { OpenFlowboard } from './openFlowboard.ts'

export type Shape = (typeof FLOWBOARD_SHAPE_ORDER)[number]

/** What was copied last, for every board. */
export const clipboard = new Store<FlowboardCut | null>(null)

type ConnectionEnds = Pick<Connection, 'source' | 'target'>

/**
 * One shared empty set. takeNodeChanges compares with it by identity, so letting go must put back
 * this set; another empty one would count as something held.
 */
const NOTHING_HELD: ReadonlySet<string> = new Set()

/** What a person does on one canvas. Each method that changes the board is a step for undo. */
export class Drawing {
  readonly board: OpenFlowboard
  readonly selection = new Store<Selection>(NOTHING_SELECTED)
  /** The box whose label is being written. */
  readonly editing = new Store<string | null>(null)
  /** The boxes that are being dragged, resized, connected or written on. */
  readonly held = new Store(NOTHING_HELD)

  constructor(board: OpenFlowboard) {
    this.board = board
  }

  get diagram(): FlowboardDiagram {
    // As long as the board has no diagram, readers get an empty one and need no null check.
    return this.board.getState().diagram ?? createEmptyDiagram()
  }

  /** What is selected and still there. */
  get selected(): { nodeIds: string[]; edgeIds: string[] } {
    // The store can still name items that have gone, for deleteSelected does not clear it and
    // others can delete too. Matching against the diagram drops those ids and gives the rest in
    // the order of the diagram, not of selecting.
    const { nodes, edges } = this.selection.getState()
    const { diagram } = this
    return {
      nodeIds: diagram.nodes.flatMap(({ id }) => (nodes.has(id) ? [id] : [])),
      edgeIds: diagram.edges.flatMap(({ id }) => (edges.has(id) ? [id] : [])),
    }
  }

  select(nodeIds: Iterable<string>, edgeIds: Iterable<string> = []): void {
    // Replaces both kinds at once: selecting boxes without naming lines deselects the lines.
    this.selection.set({ nodes: new Set(nodeIds), edges: new Set(edgeIds) })
  }

  readonly selectAll = (): void => {
    const { nodes, edges } = this.diagram
    this.select(
      nodes.map(({ id }) => id),
      edges.map(({ id }) => id),
    )
  }

  /** Puts a new box around a point, or beside the boxes that are there. Answers its id. */
  addBox(shape: Shape, { x, y }: FlowboardPoint): string {
    const { defaultWidth: width, defaultHeight: height } = FLOWBOARD_SHAPES[shape]
    // The point is the middle of the box, while a position is its top left corner. For a shape 150
    // wide and a point at x 100, the wanted x is 100 - 75 = 25.
    const wanted = { x: Math.round(x - width / 2), y: Math.round(y - height / 2) }
    const position = findFreePosition(this.diagram, wanted)
    const { diagram, node } = createNode(this.diagram, { position, width, height, data: { shape } })
    this.board.draw(diagram)
    this.select([node.id])
    return node.id
  }

  readonly deleteSelected = (): void => {
    const { nodeIds, edgeIds } = this.selected
    // Boxes and lines go in one draw, so that one undo brings both back. With nothing selected
    // there is no draw and no empty step.
    if (nodeIds.length + edgeIds.length > 0) this.board.draw(deleteEdges(deleteNodes(this.diagram, nodeIds), edgeIds))
  }

  readonly copy = (): void => {
    const { nodeIds, edgeIds } = this.selected
    // Lines alone are not copied, and the clipboard then keeps what it had.
    if (nodeIds.length > 0) clipboard.set(copyItems(this.diagram, nodeIds, edgeIds))
  }

  readonly paste = (): void => {
    const cut = clipboard.getState()
    if (!cut) return
    const { diagram, nodeIds } = pasteItems(this.diagram, cut)
    this.board.draw(diagram)
    this.select(nodeIds)
    // The next copy lies beside this one, not on it.
    clipboard.set(
      copyItems(
        diagram,
        nodeIds,
        diagram.edges.map(({ id }) => id),
      ),
    )
  }

  readonly duplicate = (): void => {
    const { nodeIds, edgeIds } = this.selected
    if (nodeIds.length === 0) return
    // Goes past the clipboard, so what was copied earlier can still be pasted.
    const copy = duplicateItems(this.diagram, nodeIds, edgeIds)
    this.board.draw(copy.diagram)
    this.select(copy.nodeIds)
  }

  readonly deselect = (): void => this.select([])

  readonly moveSelected = (x: number, y: number): void => {
    const selected = new Set(this.selected.nodeIds)
    const nodes = this.diagram.nodes.filter(({ id }) => selected.has(id))
    // x and y are distances, not a place: a box at 10, 20 moved by -5, 0 lands on 5, 20. All
    // selected boxes move in one draw.
    this.#place(new Map(nodes.map(({ id, position }) => [id, { x: position.x + x, y: position.y + y }])), new Map())
  }

  /** Opens the label of the selected box. */
  readonly edit = (): void => {
    const { nodeIds } = this.selected
    // With several boxes selected there is no telling which label is meant, so nothing opens.
    if (nodeIds.length === 1) this.beginLabel(nodeIds[0]!)
  }

  beginLabel(nodeId: string): void {
    // The gesture stays open until endLabel, so that the letters drawn in between make one step
    // for undo.
    this.board.beginGesture()
    this.held.set(new Set([nodeId]))
    this.editing.set(nodeId)
  }

  /** Each letter is on the board at once, so that nothing of a half-written label gets lost. */
  writeLabel(nodeId: string, label: string): void {
    // The box can be deleted while its label is open; letters that still arrive are then dropped.
    if (this.diagram.nodes.some(({ id }) => id === nodeId)) {
      this.board.draw(updateNode(this.diagram, nodeId, { data: { label } }))
    }
  }

  endLabel(): void {
    this.editing.set(null)
    this.#release()
  }

  beginConnection(nodeId: string): void {
    // No gesture is opened here, because pulling a line draws nothing until connect, which is a
    // single draw.
    this.held.set(new Set([nodeId]))
  }

  endConnection(): void {
    // Does not use #release, for there is no gesture of its own to end.
    this.held.set(NOTHING_HELD)
  }

  /** Without sides, the line follows the places of the boxes. */
  connect({ source, target, sourceHandle, targetHandle }: ConnectionEnds & Partial<Connection>): void {
    const { diagram, edge } = connectNodes(this.diagram, { source, target, sourceHandle, targetHandle })
    this.board.draw(diagram)
    // The new line becomes the whole selection, and the boxes are deselected.
    this.select([], [edge.id])
  }

  readonly canConnect = ({ source, target }: ConnectionEnds): boolean => {
    const ids = new Set(this.diagram.nodes.map(({ id }) => id))
    // Refuses a line from a box to itself and ends that are not on the board.
    return source !== target && ids.has(source) && ids.has(target)
  }

  /** The canvas reports moving, resizing and selecting in one list, and its own measuring, too, which is no drawing. */
  readonly takeNodeChanges = (changes: Iterable<NodeChange<BoxNode>>): void => {
    const moved = new Map<string, FlowboardPoint>()
    const sized = new Map<string, { width: number; height: number }>()
    // True while a drag or resize goes on, false when it has ended, undefined when the changes say
    // nothing about one.
    let isGesture: boolean | undefined
    // The changes name only what differs, so they are applied to a copy of the present selection.
    const selected = new Set(this.selection.getState().nodes)
    let isSelecting = false
    for (const change of changes) {
      if (change.type === 'select') {
        isSelecting = true
        if (change.selected) selected.add(change.id)
        else selected.delete(change.id)
      } else if (change.type === 'position') {
        if (change.position) moved.set(change.id, round(change.position))
        // One box that is still being dragged is enough to keep the gesture going for the whole
        // list.
        isGesture ||= change.dragging
      } else if (change.type === 'dimensions' && change.resizing !== undefined) {
        // Only a resize by hand gets here: resizing is true during it and false at its end, while
        // measuring leaves it undefined.
        if (change.dimensions) sized.set(change.id, change.dimensions)
        isGesture = change.resizing
      }
    }
    if (isSelecting) this.selection.set({ ...this.selection.getState(), nodes: selected })
    if (isGesture) {
      // Has to come before #place, so that even the first movement falls inside the gesture.
      this.board.beginGesture()
      // Only the first report of a gesture fills the set; the later ones leave it as it is until
      // #release.
      if (this.held.getState() === NOTHING_HELD) this.held.set(new Set([...moved.keys(), ...sized.keys()]))
    }
    if (moved.size + sized.size > 0) this.#place(moved, sized)
    // Comes after #place, so that the last position still belongs to the gesture. Undefined must
    // not end up here: a mere change of selection would otherwise close the gesture of a label
    // being written.
    if (isGesture === false) this.#release()
  }

  #release(): void {
    this.held.set(NOTHING_HELD)
    this.board.endGesture()
  }

  readonly takeEdgeChanges = (changes: Iterable<EdgeChange>): void => {
    // Only selecting is taken from the lines; other changes are passed over, and the selected
    // boxes stay as they are.
    const edges = new Set(this.selection.getState().edges)
    for (const change of changes) {
      if (change.type !== 'select') continue
      if (change.selected) edges.add(change.id)
      else edges.delete(change.id)
    }
    this.selection.set({ ...this.selection.getState(), edges })
  }

  #place(
    moved: ReadonlyMap<string, FlowboardPoint>,
    sized: ReadonlyMap<string, { width: number; height: number }>,
  ): void {
    const { diagram } = this
    let isChanged = false
    const nodes = diagram.nodes.map((node) => {
      const position = moved.get(node.id) ?? node.position
      const size = sized.get(node.id)
      const isMoved = position.x !== node.position.x || position.y !== node.position.y
      // Untouched boxes stay the same objects. Ids that are no longer in the diagram match no box
      // and have no effect.
      if (!isMoved && !size) return node
      isChanged = true
      return {
        ...node,
        position,
        ...(size && { width: Math.round(size.width), height: Math.round(size.height) }),
      }
    })
    // Presses of the arrow keys come one by one.
    if (isChanged) this.board.draw({ ...diagram, nodes }, `move ${[...moved.keys()].join(' ')}`)
  }
}

/**
 * Keeps places on whole numbers. A drag from 10 to 10.3 rounds back to 10, which #place does not
 * count as a move.
 */
const round = ({ x, y }: FlowboardPoint): FlowboardPoint => ({ x: Math.round(x), y: Math.round(y) })

/** Null for a picture of a board, on which nobody draws. */
export const DrawingContext = createContext<Drawing | null>(null)

export function useDrawing(): Drawing {
  // The context is null on a mere picture of a board, so what is shown there too has to read
  // DrawingContext itself instead of calling this.
  const drawing = useContext(DrawingContext)
  if (!drawing) throw new Error('useDrawing must be used inside a board')
  return drawing
}
