/*
 * Checks how the canvas is derived from a diagram and how its reports become drawings. Some tests
 * hand diagrams to findSides and CanvasItems and look at the lines and boxes that come out. Others
 * drive a Drawing through its methods and read its stores, and the last one builds the templates
 * in both languages.
 */
import { expect, test } from 'vitest'
import { apply, board, link, set } from '../../../../shared/flowboards/board.fixture.ts'
import { findUnknownValues, withoutLooseEdges } from '../../../../shared/flowboards/diagram.ts'
import { i18n } from '../../i18n/index.ts'
import { CanvasItems, findSides, NOTHING_SELECTED } from './canvasItems.ts'
import { Drawing } from './drawing.ts'
import { flowboardOf } from './openFlowboard.ts'
import { TEMPLATES } from './templates.ts'

// The numbers are the place of the second box. At 300, 100 the way across is longer, so the line
// leaves right and arrives left. At 200, 200 both ways are equal and the vertical one wins, as it
// does at 0, 0.
test.each([
  ['beside', 300, 100, 'right', 'left'],
  ['to the left', -300, 100, 'left', 'right'],
  ['above', 100, -300, 'top', 'bottom'],
  ['as far below as beside', 200, 200, 'bottom', 'top'],
  ['on the same place', 0, 0, 'bottom', 'top'],
])('a line to a box %s leaves and arrives on the nearest sides', (_, x, y, sourceHandle, targetHandle) => {
  const [source, target] = apply(board, set('b', { position: { x, y } })).nodes
  expect(findSides(source, target)).toEqual({ sourceHandle, targetHandle })
})

test('a line keeps the side that was chosen, finds the other, and is drawn anew only when it changes', () => {
  const items = new CanvasItems()
  const chosen = apply(board, set('b', { position: { x: 300, y: 0 } }), link('f', 'b', 'c'))
  // Only the source side is fixed, so the target side is still worked out from the places of the
  // boxes.
  chosen.edges[0]!.sourceHandle = 'top'
  const lines = items.listEdges(chosen, NOTHING_SELECTED)
  expect(lines[0]).toMatchObject({ sourceHandle: 'top', targetHandle: 'left' })
  const moved = apply(chosen, set('a', { position: { x: 300, y: 300 } }))
  const [first, second] = items.listEdges(moved, NOTHING_SELECTED)
  expect(first).toMatchObject({ sourceHandle: 'top', targetHandle: 'bottom' })
  // toBe asks for the very same object: moving a leaves the line between b and c as it was.
  expect(second).toBe(lines[1])
})

test('what the canvas measures and selects is no drawing', () => {
  const drawing = new Drawing(flowboardOf('p', 'measured'))
  const { diagram } = drawing
  drawing.takeNodeChanges([
    { type: 'dimensions', id: 'a', dimensions: { width: 1, height: 1 } },
    { type: 'select', id: 'a', selected: true },
  ])
  expect([drawing.board.getState().canUndo, drawing.diagram, [...drawing.selection.getState().nodes]]).toEqual([
    false,
    diagram,
    ['a'],
  ])
})

test('the canvas keeps a box in the hand, even out of view', () => {
  const drawing = new Drawing(flowboardOf('p', 'held'))
  const items = new CanvasItems()
  const drag = (dragging: boolean) =>
    drawing.takeNodeChanges([{ type: 'position', id: 'a', position: { x: -9000, y: 0 }, dragging }])
  const steps = [
    () => drag(true),
    () => drag(false),
    () => drawing.beginLabel('a'),
    () => drawing.endLabel(),
    () => drawing.beginConnection('a'),
    () => drawing.endConnection(),
  ]
  // The steps run in order on one Drawing, and what is held is read after each. The boxes come
  // from the fixture board, so only the held set can make the answers differ.
  const kept = steps.map((step) => {
    step()
    return items.listNodes(board, NOTHING_SELECTED, drawing.held.getState())[0]!.dragging
  })
  expect(kept).toEqual([true, false, true, false, true, false])
})

test.each(TEMPLATES)('the template "$id" is a whole diagram in each language', ({ build }) => {
  for (const language of ['en', 'es']) {
    const diagram = build(i18n.getFixedT(language))
    expect([withoutLooseEdges(diagram), findUnknownValues(diagram)]).toEqual([diagram, []])
    // i18next answers a missing text with its key, so a label with "flowboard." in it was not
    // translated.
    expect(diagram.nodes.filter(({ data }) => data.label === '' || data.label.includes('flowboard.'))).toEqual([])
  }
})
