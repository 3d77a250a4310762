/*
 * Checks that undo and redo walk through the same diagrams in both directions, that a gesture
 * counts as one step, and that a failed operation leaves no trace. The caller passes in the
 * diagram now shown, as the history does not hold it itself.
 */
import { expect, test } from 'vitest'
import { add, apply, board } from './board.fixture.ts'
import { createEmptyDiagram } from './diagram.ts'
import { DiagramHistory } from './diagramHistory.ts'

const [first, second, third] = [createEmptyDiagram(), board, apply(board, add('d'))]

test('undo leads back through the latest steps, and redo forward again', () => {
  const history = new DiagramHistory(2)
  const drawn = structuredClone(second)
  // With room for two steps the third push drops the oldest, leaving one `first` and the copy of
  // `drawn`. Emptying `drawn` afterwards must not reach that copy.
  for (const diagram of [first, first, drawn]) history.push(diagram)
  drawn.nodes = []
  expect(history.undo(third)).toEqual(second)
  expect(history.undo(second)).toEqual(first)
  expect(history.undo(first)).toBeUndefined()
  expect([history.redo(first), history.redo(second), history.redo(third)]).toEqual([second, third, undefined])

  const fresh = new DiagramHistory()
  // Redo takes what was put in last, so second comes before third. Going back adds no undo step,
  // but the two redos do.
  fresh.goBackTo(second, third)
  fresh.goBackTo(first, second)
  expect([fresh.redo(first), fresh.redo(second), fresh.undo(third)]).toEqual([second, third, second])
})

test('a gesture is one step, unless it changes nothing or is given up', () => {
  const history = new DiagramHistory()
  history.beginGesture(first)
  history.push(second)
  // The push during the gesture was ignored, and an equal copy at the end counts as no change.
  history.endGesture(structuredClone(first))
  expect(history.canUndo).toBe(false)
  history.beginGesture(first)
  expect(history.cancelGesture()).toEqual(first)
  expect(history.canUndo).toBe(false)
  history.beginGesture(first)
  history.push(second)
  history.endGesture(third)
  expect([history.undo(third), history.canUndo]).toEqual([first, false])
})

test('an operation that fails leaves the history as it was', async () => {
  const history = new DiagramHistory(1)
  history.push(first)
  history.push(second)
  history.undo(third)
  const failure = history.runTransaction(async () => {
    history.push(first)
    throw new Error('No')
  })
  await expect(failure).rejects.toThrow('No')
  // The push had filled undo and emptied redo, so both answers show that the earlier state is
  // back.
  expect([history.canUndo, history.redo(second)]).toEqual([false, third])
})
