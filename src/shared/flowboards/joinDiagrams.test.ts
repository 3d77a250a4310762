/*
 * Checks how two diagrams that come from the same base are joined. Each side is measured against
 * the base, so different fields of one box can come from different sides. Where both cannot be
 * kept, a conflict is reported, and `prefer` decides which side wins. The last test uses the same
 * join to take back a step.
 */
import { expect, test } from 'vitest'
import { add, apply, at, board, type Change, link, remove, set } from './board.fixture.ts'
import { sendToBack, updateEdge } from './diagram.ts'
import { joinDiagrams } from './joinDiagrams.ts'

test('two sides that draw at once both keep their work', () => {
  const mine = apply(board, set('a', { position: at(50) }), add('m'), link('x', 'm', 'c'), remove('b'))
  const theirs = apply(board, set('a', { data: { fill: 'red' } }), add('t'), set('c', { width: 160 }))
  // Deleting b also takes the line e, so x is the only one left. The new box t of the other side
  // comes before m.
  const { diagram, conflicts } = joinDiagrams({ base: board, mine, theirs })
  expect(conflicts).toEqual([])
  expect(diagram).toMatchObject({
    nodes: [{ id: 'a', position: at(50), data: { fill: 'red' } }, { id: 'c' }, { id: 't' }, { id: 'm' }],
    edges: [{ id: 'x' }],
  })
})

// A row holds my change, theirs, the expected conflict, and the result for either preference. An
// empty list of fields means that the whole item is in dispute, as when one side deletes it. In
// the last row each side moves another end of the line from a to b. Taken together that would join
// c to itself, so both ends are in conflict and come from one side.
test.each<[string, Change, Change, object, object, object]>([
  [
    'the place of a box',
    set('a', { position: at(1), data: { label: 'A' } }),
    set('a', { position: at(2), data: { fill: 'red' } }),
    { kind: 'nodes', id: 'a', fields: ['position'] },
    { nodes: [{ position: at(1), data: { label: 'A', fill: 'red' } }, {}, {}] },
    { nodes: [{ position: at(2), data: { label: 'A', fill: 'red' } }, {}, {}] },
  ],
  [
    'a box that one side deletes',
    remove('c'),
    set('c', { data: { label: 'C' } }),
    { kind: 'nodes', id: 'c', fields: [] },
    { nodes: [{ id: 'a' }, { id: 'b' }] },
    { nodes: [{}, {}, { id: 'c', data: { label: 'C' } }] },
  ],
  [
    'a box that the other side has just connected',
    link('x', 'b', 'c'),
    remove('c'),
    { kind: 'nodes', id: 'c', fields: [] },
    { nodes: [{}, {}, { id: 'c' }], edges: [{ id: 'e' }, { id: 'x' }] },
    { nodes: [{}, {}], edges: [{ id: 'e' }] },
  ],
  [
    'the ends of a line',
    (diagram) => updateEdge(diagram, 'e', { target: 'c' }),
    (diagram) => updateEdge(diagram, 'e', { source: 'c' }),
    { kind: 'edges', id: 'e', fields: ['source', 'target'] },
    { edges: [{ source: 'a', target: 'c' }] },
    { edges: [{ source: 'c', target: 'b' }] },
  ],
])('both change %s, and somebody has to choose', (_, change, otherChange, conflict, ifMine, ifTheirs) => {
  // Both changes start from the same board, as neither sees the other's work.
  const versions = { base: board, mine: change(board), theirs: otherChange(board) }
  expect(joinDiagrams(versions).conflicts).toEqual([conflict])
  expect(joinDiagrams({ ...versions, prefer: 'mine' }).diagram).toMatchObject(ifMine)
  expect(joinDiagrams({ ...versions, prefer: 'theirs' }).diagram).toMatchObject(ifTheirs)
})

test('a new box behind the others stays there when somebody else draws at once', () => {
  const mine = apply(board, add('frame'), (diagram) => sendToBack(diagram, 'frame'))
  const { diagram } = joinDiagrams({ base: board, mine, theirs: apply(board, add('t')) })
  // The frame keeps its place before a, and t its place after c, so neither is simply added at the
  // end.
  expect(diagram.nodes.map(({ id }) => id)).toEqual(['frame', 'a', 'b', 'c', 't'])
})

test('a step is taken back without what others have drawn since', () => {
  const after = apply(board, set('a', { position: at(9) }), remove('c'), (diagram) => sendToBack(diagram, 'b'))
  const latest = apply(after, add('new'), set('a', { data: { fill: 'red' } }))
  // Going from `after` back to `board` counts as my change: it moves a to 0, restores c and brings
  // back the old order. The red fill and the new box are not part of that step, so they stay.
  const { diagram } = joinDiagrams({ base: after, mine: board, theirs: latest })
  expect(diagram.nodes).toMatchObject([
    { id: 'a', position: at(0), data: { fill: 'red' } },
    { id: 'b' },
    { id: 'c' },
    { id: 'new' },
  ])
})
