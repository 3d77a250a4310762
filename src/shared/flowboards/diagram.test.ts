/*
 * Checks the edits that build and rearrange a flowboard: creating, changing, deleting, stacking,
 * copying and lining up boxes and the lines between them. The helper `draw` gives predictable ids
 * and places, so that tests can name exactly what they expect. Edits return a new diagram, so a
 * test can go on using the earlier one afterwards.
 */
import type { FlowboardDiagram } from '@loomdesk/ipc/areas/flowboard'
import { expect, test } from 'vitest'
import { alignNodes, distributeNodes } from './arrange.ts'
import { copyItems, duplicateItems, pasteItems } from './clipboard.ts'
import {
  bringToFront,
  connectNodes,
  createEmptyDiagram,
  createNode,
  deleteNodes,
  findFreePosition,
  sendToBack,
  updateEdge,
  updateNode,
} from './diagram.ts'

const at = (x: number, y = 0) => ({ x, y })

/** Boxes that are 10 wide, side by side or where they are put, and a line from each to the next. */
function draw(...places: number[]): FlowboardDiagram {
  let diagram = createEmptyDiagram()
  // Ids count from zero: `draw(0, 20, 40)` gives n0, n1 and n2, with e1 from n0 to n1 and e2 from
  // n1 to n2. A line needs both of its boxes to exist, so the first box gets none.
  for (const [index, x] of places.entries()) {
    diagram = createNode(diagram, { id: `n${index}`, position: at(x), width: 10 }).diagram
    if (index > 0)
      diagram = connectNodes(diagram, { id: `e${index}`, source: `n${index - 1}`, target: `n${index}` }).diagram
  }
  return diagram
}

const ids = ({ nodes }: FlowboardDiagram) => nodes.map(({ id }) => id)
const placesOf = ({ nodes }: FlowboardDiagram) => nodes.map(({ position }) => position.x)

test('a box and a line need no more than their places', () => {
  const empty = createEmptyDiagram()
  const first = createNode(empty, { position: at(1, 2) })
  expect(first.node).toEqual({
    id: expect.stringMatching(/^n-/),
    position: at(1, 2),
    data: { label: '', shape: 'rectangle' },
  })
  expect(empty.nodes).toEqual([])
  const second = createNode(first.diagram, { id: 'b', position: at(0), data: { icon: 'ph:star' } })
  const { edge } = connectNodes(second.diagram, { source: first.node.id, target: 'b' })
  expect(edge).toMatchObject({ routing: 'smoothstep', markerStart: 'none', markerEnd: 'arrowclosed' })
})

test('a change leaves what it does not name, and takes away what it names as null', () => {
  let diagram = updateNode(draw(0, 20), 'n0', { width: 50, data: { fill: '#fff', shape: 'cloud', label: 'A' } })
  // The label comes back with its default, while width and fill have none and vanish. The
  // undefined icon must not leave a key behind, which is why the next check is strict: `toEqual`
  // would overlook it.
  diagram = updateNode(diagram, 'n0', { width: null, data: { fill: null, label: null, icon: undefined } })
  expect(diagram.nodes[0]).toStrictEqual({ id: 'n0', position: at(0), data: { label: '', shape: 'cloud' } })
  // A line has no default label, so here null removes the field itself.
  diagram = updateEdge(updateEdge(diagram, 'e1', { routing: 'straight', label: 'x' }), 'e1', { label: null })
  expect(diagram.edges).toStrictEqual([
    { id: 'e1', source: 'n0', target: 'n1', routing: 'straight', markerStart: 'none', markerEnd: 'arrowclosed' },
  ])
})

// The last entry need only be part of the message, as `toThrow` looks for a text within it. The
// changes run on n0 and n1, joined by e1, so moving the target of e1 to n0 gives it the same box
// at both ends.
test.each<[string, (diagram: FlowboardDiagram) => unknown, string]>([
  ['a known box', (diagram) => createNode(diagram, { id: 'n0', position: at(0) }), 'Ya hay un nodo con el id n0'],
  ['an unknown icon', (diagram) => createNode(diagram, { position: at(0), data: { icon: 'ph:x-y' } }), 'ph:x-y'],
  ['an unknown box', (diagram) => updateNode(diagram, 'x', {}), 'No hay ningún nodo con el id x'],
  ['a line to nowhere', (diagram) => connectNodes(diagram, { source: 'n0', target: 'x' }), 'ningún nodo con el id x'],
  ['a loop', (diagram) => connectNodes(diagram, { source: 'n0', target: 'n0' }), 'consigo mismo'],
  ['a loop from a line', (diagram) => updateEdge(diagram, 'e1', { target: 'n0' }), 'consigo mismo'],
  ['a known line', (diagram) => connectNodes(diagram, { id: 'e1', source: 'n0', target: 'n1' }), 'Ya hay una conexión'],
  ['an unknown line', (diagram) => updateEdge(diagram, 'x', {}), 'No hay ninguna conexión con el id x'],
])('%s is refused', (_, change, message) => {
  expect(() => change(draw(0, 20))).toThrow(message)
})

test('boxes go with their lines, and lie above each other as told', () => {
  const diagram = draw(0, 20, 40)
  // The unknown id x is passed over. The line e1 goes because it starts at n0.
  expect(deleteNodes(diagram, ['n0', 'x'])).toMatchObject({
    nodes: [{ id: 'n1' }, { id: 'n2' }],
    edges: [{ id: 'e2' }],
  })
  expect(ids(bringToFront(diagram, 'n0'))).toEqual(['n1', 'n2', 'n0'])
  expect(ids(sendToBack(diagram, 'n2'))).toEqual(['n2', 'n0', 'n1'])
})

test('a new box goes where none begins, or not far from there', () => {
  let diagram = createEmptyDiagram()
  for (const place of [0, 24, 48]) {
    // On the third round 0 and 24 are occupied, so the search takes two steps. A distance of
    // exactly 24 no longer counts as taken.
    const position = findFreePosition(diagram, at(0))
    expect(position).toEqual(at(place, place))
    diagram = createNode(diagram, { position }).diagram
  }
  const far = createNode(diagram, { position: at(1e300) }).diagram
  // The step of 24 is too small to change 1e300, so x stays. Only y moves, from 0 to 24, and that
  // ends the search.
  expect(findFreePosition(far, at(1e300)).x).toBe(1e300)
})

test('copies have ids of their own, and the lines between them', () => {
  const diagram = draw(0, 20, 40)
  // The line e2 is asked for too, but its target n2 is not among the copied boxes, so it is left
  // behind.
  const cut = copyItems(diagram, ['n0', 'n1'], ['e1', 'e2'])
  expect(cut.edges).toMatchObject([{ id: 'e1' }])
  const pasted = pasteItems(diagram, cut, { offsetX: 5, offsetY: 7 })
  expect(pasted.diagram.nodes.slice(3)).toMatchObject([{ position: at(5, 7) }, { position: at(25, 7) }])
  expect(ids(pasted.diagram).slice(3)).toEqual(pasted.nodeIds)
  expect(pasted.diagram.edges.at(-1)).toMatchObject({ source: pasted.nodeIds[0], target: pasted.nodeIds[1] })
  expect(duplicateItems(diagram, ['n0', 'n1'], ['e1', 'e2']).diagram).toMatchObject({
    nodes: { length: 5 },
    edges: { length: 3 },
  })
  // Both n0 and n1 exist in the diagram, yet the line is refused, because its ends have to be in
  // the clipping itself.
  expect(() => pasteItems(diagram, { nodes: [], edges: cut.edges })).toThrow('La conexión e1 del recorte')
})

test('boxes are lined up by their sizes, also those that have only that of their shape', () => {
  // Without a width of its own n2 takes that of a rectangle, 160, and so reaches from 90 to 250.
  const diagram = updateNode(draw(0, 40, 90), 'n2', { width: null })
  const align = (...[alignment, chosen = ['n0', 'n1', 'n2', 'x']]: [Parameters<typeof alignNodes>[2], string[]?]) =>
    placesOf(alignNodes(diagram, chosen, alignment))
  expect(align('left')).toEqual([0, 0, 0])
  // A box that is 10 wide has to begin at 240 to end at 250.
  expect(align('right')).toEqual([240, 240, 90])
  // The middle of 0 to 250 is 125. Less half of 10 that gives 120, and less half of 160 it gives
  // 45.
  expect(align('center')).toEqual([120, 120, 45])
  expect(align('top')).toEqual([0, 40, 90])
  // Unknown ids do not count, so a single box is left, with nothing to line up with.
  expect(align('left', ['n1', 'x'])).toEqual([0, 40, 90])
  // The boxes fill 30 of the 100 between the outer edges, which leaves two gaps of 35. The middle
  // box begins at 10 + 35 = 45.
  expect(placesOf(distributeNodes(draw(0, 40, 90), ['n0', 'n1', 'n2'], 'x'))).toEqual([0, 45, 90])
  expect(placesOf(distributeNodes(diagram, ['n0', 'n1', 'x'], 'x'))).toEqual([0, 40, 90])
})
