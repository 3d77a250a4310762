/*
 * Sends an exported board through readDiagramFile, then four broken texts, each of which must name
 * its own reason.
 */
import { expect, test } from 'vitest'
import { board } from '../../shared/flowboards/board.fixture.ts'
import { readDiagramFile } from './readDiagramFile.ts'

test('an exported board comes back, and a file that is none is refused with the reason', () => {
  expect(readDiagramFile(JSON.stringify(board))).toEqual({ ok: true, diagram: board })
  const [a, b] = board.nodes
  // Without its second box the board still refers to "b", and with that box renamed to "a" two
  // share an id.
  for (const [text, reason] of [
    ['{"nodes":', /JSON/],
    ['[]', /object/],
    [JSON.stringify({ ...board, nodes: [a] }), /no box with the id "b"/],
    [JSON.stringify({ nodes: [a, { ...b, id: 'a' }], edges: [] }), /Two boxes/],
  ] as const) {
    expect(readDiagramFile(text)).toEqual({ ok: false, detail: expect.stringMatching(reason) })
  }
})
