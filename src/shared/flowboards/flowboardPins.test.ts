/*
 * Checks that what a person sets by hand is pinned, and that an agent's proposal is merged around
 * those pins. `pinUserEdit` finds the pins by comparing the diagram before and after an edit, and
 * `mergeAgentDiagram` then reports what it has refused.
 */
import { expect, test } from 'vitest'
import { add, apply, at, board, remove, set } from './board.fixture.ts'
import { createEmptyDiagram, deleteEdges, updateEdge } from './diagram.ts'
import {
  mergeAgentDiagram,
  NO_PINS,
  pinFields,
  pinUserEdit,
  readPins,
  releaseItem,
  writePins,
} from './flowboardPins.ts'

test('an agent changes what the person has not set, and hears of the rest', () => {
  // 160 by 60 is the size that the shape gives this box anyway, so naming it is no change, and
  // just the position gets pinned.
  const moved = set('a', { position: at(50), width: 160, height: 60 })(board)
  const pins = pinUserEdit(NO_PINS, board, moved)
  expect(writePins(pins)).toEqual({ nodos: { a: ['position'] }, conexiones: {} })

  const proposal = apply(moved, set('a', { position: at(7), data: { fill: 'red' } }), add('new'))
  const merged = mergeAgentDiagram(moved, proposal, pins)
  expect(merged.refused).toEqual([{ kind: 'nodes', id: 'a', field: 'position', kept: at(50), attempted: at(7) }])
  expect(merged.diagram.nodes).toMatchObject([
    { id: 'a', position: at(50), data: { fill: 'red' } },
    {},
    {},
    { id: 'new' },
  ])

  // An empty proposal would delete everything, but a pinned box comes back whole. Its refusal
  // names no field.
  const cleared = mergeAgentDiagram(moved, createEmptyDiagram(), pins)
  expect(cleared).toMatchObject({ diagram: { nodes: [{ id: 'a' }], edges: [] }, refused: [{ kind: 'nodes', id: 'a' }] })
  expect(mergeAgentDiagram(moved, createEmptyDiagram(), releaseItem(pins, 'nodes', 'a')).refused).toEqual([])
})

test('what the person draws is theirs until they delete it', () => {
  const drawn = apply(board, add('own'), (diagram) => updateEdge(diagram, 'e', { dashed: true }))
  const pins = pinUserEdit(NO_PINS, board, drawn)
  // A box that was not there before gets pins on all nine fields of its kind.
  expect(pins.nodes.get('own')?.size).toBe(9)
  const solid = updateEdge(drawn, 'e', { dashed: false })
  expect(mergeAgentDiagram(drawn, solid, pins)).toMatchObject({
    diagram: { edges: [{ dashed: true }] },
    refused: [{ kind: 'edges', id: 'e', field: 'dashed', kept: true, attempted: false }],
  })
  // One pinned field, here `dashed`, is enough to keep the line from being deleted.
  expect(mergeAgentDiagram(drawn, deleteEdges(drawn, ['e']), pins).diagram.edges).toHaveLength(1)
  // The line e goes together with its box a, so its pins are dropped as well.
  const left = pinUserEdit(pins, drawn, apply(drawn, remove('own', 'a')))
  expect(left).toEqual(NO_PINS)
})

test('pins of a later version are left out, and others come back', () => {
  const pins = pinFields(pinFields(NO_PINS, 'nodes', 'a', ['label']), 'nodes', 'a', ['label', 'fill'])
  expect(readPins(writePins(pins))).toEqual(pins)
  // `dashed` belongs to lines, so it is not read for a box.
  expect(readPins({ nodos: { a: ['label', 'glow', 'dashed', 'fill'] } })).toEqual(pins)
  expect(readPins()).toEqual(NO_PINS)
})
