/*
 * Tests the page's view of a board against a small imitation of the main process. openBoard keeps
 * the stored board, answers reading and saving, and announces changes as events; drawElsewhere
 * changes the stored board behind the view's back. The tests draw on the view, wait for events to
 * arrive or flush its saving, then compare the view with what is stored.
 */
import type { FlowboardDiagram, ProjectFlowboard } from '@loomdesk/ipc/areas/flowboard'
import { expect, onTestFinished, test, vi } from 'vitest'
import { add, apply, at, board, set } from '../../../../shared/flowboards/board.fixture.ts'
import { bridge } from '../../../../../test/support/bridge.ts'
import { flowboardOf } from './openFlowboard.ts'

let lastId = 0

/** A board in the main process, which others can draw on as well, and the page's view of it. */
async function openBoard(diagram = board) {
  // A new id for each board keeps the views and events of one test apart from those of another.
  const flowboardId = `board-${++lastId}`
  const dates = { createdAt: '', updatedAt: '' }
  let stored: ProjectFlowboard = { id: flowboardId, projectId: 'p', title: 'Plan', diagram, revision: 3, ...dates }
  const saved: FlowboardDiagram[] = []
  // A save passes on the id it came with, while a change from elsewhere has none. That is what
  // tells the two apart in the event.
  const announce = (clientMutationId?: string) => {
    const payload = { projectId: 'p', flowboardId, change: 'diagram' as const, clientMutationId }
    bridge.play({ kind: 'flowboard-updated', payload })
  }
  const store = (next: FlowboardDiagram) => {
    // Puts a new object in place of the old one and raises the revision by one, so the first
    // change turns 3 into 4.
    stored = { ...stored, diagram: next, revision: stored.revision + 1 }
  }
  bridge.answer({
    'project:flowboardGet': () => ({ ok: true, flowboard: stored }),
    'project:flowboardRevisions': () => [
      { revision: 0, timestamp: 0, source: 'user', diagram: { nodes: [], edges: [] } },
      { revision: 3, timestamp: 0, source: 'user', diagram },
    ],
    'project:flowboardSave'({ baseRevision, diagram: next, clientMutationId }) {
      // A save must name the revision it was drawn on. If an agent has meanwhile made 3 into 4, a
      // save based on 3 is answered with a conflict.
      if (baseRevision !== stored.revision) return { ok: false, error: 'conflict' }
      store(next)
      saved.push(next)
      // The event goes out before the answer to the save, so the view has to cope with hearing of
      // its own change first.
      announce(clientMutationId)
      return { ok: true, flowboard: stored }
    },
  })
  const view = flowboardOf('p', flowboardId)
  onTestFinished(view.subscribe(() => {}))
  // The tests read the diagram without a null check, so it has to be loaded before they start.
  await vi.waitUntil(() => view.getState().diagram)
  return {
    view,
    saved,
    // A function, because the stored board is replaced with each change and a plain value would go
    // stale.
    stored: () => stored.diagram,
    /** What an agent does. */
    drawElsewhere(...changes: Parameters<typeof apply>[1][]) {
      store(apply(stored.diagram, ...changes))
      announce()
    },
  }
}

/**
 * Sorted, so that the order in which drawings are joined does not matter.
 */
const ids = ({ nodes }: FlowboardDiagram) => nodes.map(({ id }) => id).toSorted()

test('what an agent draws meanwhile joins what the person draws, and undo takes back only the step of the person', async () => {
  const { view, stored, drawElsewhere } = await openBoard()
  const untouched = view.getState().diagram!.nodes[0]
  view.beginGesture()
  view.draw(apply(view.getState().diagram!, set('b', { position: at(50) })))
  // Arrives in the middle of the gesture. The three boxes become 3 + 2 = 5, and the gesture goes
  // on afterwards.
  drawElsewhere(add('x'), add('y'))
  await vi.waitUntil(() => view.getState().diagram!.nodes.length === 5)
  view.draw(apply(view.getState().diagram!, set('b', { position: at(90) })))
  view.endGesture()
  await view.flush()
  expect(stored().nodes.find(({ id }) => id === 'b')?.position).toEqual(at(90))
  expect(ids(stored())).toEqual(['a', 'b', 'c', 'x', 'y'])
  expect([view.getState().question, view.getState().diagram!.nodes.find(({ id }) => id === 'a')]).toEqual([
    null,
    untouched,
  ])

  drawElsewhere(add('z'))
  await vi.waitUntil(() => view.getState().diagram!.nodes.length === 6)
  expect(view.getState().isChangedByAgent).toBe(true)
  view.undo()
  await view.flush()
  expect(view.getState().isChangedByAgent).toBe(false)
  // Back at 0 and not at 50: both draws lay in one gesture and count as one step. The boxes of the
  // agent, even the one drawn after that step, stay.
  expect(stored().nodes.find(({ id }) => id === 'b')?.position).toEqual(at(0))
  expect(ids(stored())).toEqual(['a', 'b', 'c', 'x', 'y', 'z'])
})

test.each([
  ['mine', 10],
  ['theirs', 20],
] as const)('when both have moved the same box, "%s" decides on it alone', async (prefer, x) => {
  const { view, stored, drawElsewhere } = await openBoard()
  view.draw(apply(view.getState().diagram!, set('a', { position: at(10) }), add('own')))
  drawElsewhere(set('a', { position: at(20) }), add('other'))
  await vi.waitUntil(() => view.getState().question)
  await view.flush()
  // While the question is open nothing of the person is saved, not even the new box that nobody
  // disputes.
  expect(ids(stored())).toEqual(['a', 'b', 'c', 'other'])
  await view.answer(prefer)
  expect(view.getState().question).toBeNull()
  expect(stored().nodes.find(({ id }) => id === 'a')?.position).toEqual(at(x))
  // The person's own box gets saved with either answer; only the place of the disputed box depends
  // on it, 10 for mine and 20 for theirs.
  expect(ids(stored())).toEqual(['a', 'b', 'c', 'other', 'own'])
})

test('undo leads back to the first version of a board that has just been opened, and redo returns', async () => {
  const { view, saved } = await openBoard()
  // Nothing has been drawn here, so the step comes from the stored revisions: from 3 back to 0,
  // which is empty and has nothing before it.
  view.undo()
  expect([view.getState().diagram!.nodes, view.getState().canUndo]).toEqual([[], false])
  view.redo()
  expect(view.getState().diagram).toEqual(board)
  expect(saved).toEqual([])
})

test('a drawing whose saving has failed stays until the person has chosen', async () => {
  const { view, stored } = await openBoard()
  let requests = 0
  // Takes the place of the saving that openBoard answers, and counts how often it is asked.
  bridge.answer({
    'project:flowboardSave'() {
      requests++
      return { ok: false, error: 'offline' }
    },
  })
  view.draw(apply(view.getState().diagram!, add('own')))
  await view.flush()
  expect(view.getState().question).toEqual({ reason: 'offline' })
  expect(ids(view.getState().diagram!)).toContain('own')
  await view.flush()
  // The second flush sends nothing, because the question is still waiting for an answer.
  expect(requests).toBe(1)
  await view.answer('theirs')
  // Choosing theirs gives up the unsaved box and returns to what is stored.
  expect(view.getState()).toMatchObject({ question: null, diagram: stored() })
})

test('a deleted board takes no more drawings', async () => {
  const { view, saved } = await openBoard()
  // Made before the board is deleted, while its diagram is certain to be there.
  const drawn = apply(view.getState().diagram!, add('late'))
  const flowboardId = `board-${lastId}`
  bridge.play({ kind: 'flowboard-updated', payload: { projectId: 'p', flowboardId, change: 'deleted' } })
  view.draw(drawn)
  await view.flush()
  // The late drawing is dropped without a question, as there is no stored board left to choose
  // against.
  expect([view.getState().error, view.getState().question, saved]).toEqual(['not_found', null, []])
})
