import { act, fireEvent, render, screen } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { useRef, useState } from 'react'
import { expect, onTestFinished, test, vi } from 'vitest'
import { apply, board, set } from '../../../../shared/flowboards/board.fixture.ts'
import { Drawing, DrawingContext } from './drawing.ts'
import { FlowboardInspector, type FlowboardInspectorProps } from './FlowboardInspector.tsx'
import { FlowboardMenu } from './FlowboardMenu.tsx'
import { flowboardOf } from './openFlowboard.ts'
import { type BoardActions, useBoardShortcuts } from './useBoardShortcuts.ts'

/**
 * A frame with the three places that matter to the shortcuts: a plain button, a button that
 * removes itself when clicked, and a text field. The button "elsewhere" lies outside the frame.
 */
function Board(actions: BoardActions) {
  const frame = useRef<HTMLDivElement>(null)
  const [isDone, setDone] = useState(false)
  const listeners = useBoardShortcuts(frame, frame, actions)
  return (
    <>
      <div ref={frame} {...listeners}>
        <button type="button">canvas</button>
        {!isDone && (
          <button type="button" onClick={() => setDone(true)}>
            once
          </button>
        )}
        <textarea aria-label="label" />
      </div>
      <button type="button">elsewhere</button>
    </>
  )
}

test('the shortcuts belong to the board, but not to the labels that people write on it', async () => {
  const user = userEvent.setup()
  const done: string[] = []
  // Each action only notes its name, so that the list shows which ones ran and in what order.
  const actions = Object.fromEntries(
    ['undo', 'redo', 'delete', 'selectAll', 'duplicate', 'copy', 'paste', 'deselect'].map((name) => [
      name,
      () => done.push(name),
    ]),
  )
  const { unmount } = render(<Board {...actions} move={(x, y) => done.push(`${x} ${y}`)} />)
  // In order: Control with z, with Shift and Z, then with y, a, d, c and v, followed by four
  // single keys. Redo has two shortcuts and so has delete, which is why both appear twice below.
  const all = '{Control>}z{Shift>}Z{/Shift}yadcv{/Control}{Delete}{Backspace}{ArrowLeft}{Escape}'
  for (const target of [screen.getByLabelText('label'), screen.getByText('elsewhere')]) {
    target.focus()
    await user.keyboard(all)
  }
  // Neither the text field inside the board nor a button outside may set off an action.
  expect(done).toEqual([])
  screen.getByText('canvas').focus()
  await user.keyboard(all)
  const shortcuts = ['undo', 'redo', 'redo', 'selectAll', 'duplicate', 'copy', 'paste', 'delete', 'delete']
  // These are 9 + 2 = 11 entries; the undo after the vanished button makes the twelfth.
  expect(done).toEqual([...shortcuts, '-5 0', 'deselect'])

  // The button goes away with the focus, and the keys still reach the board.
  await user.click(screen.getByText('once'))
  await user.keyboard('{Control>}z{/Control}')
  expect(done).toHaveLength(12)
  // A click outside takes the keys away from the board, so the count stays at 12.
  await user.click(document.body)
  await user.keyboard('{Control>}z{/Control}')
  expect(done).toHaveLength(12)
  // The board has the focus again before it goes, so the silence afterwards comes from unmounting
  // and not from a lost focus.
  screen.getByText('canvas').focus()
  unmount()
  await user.keyboard('{Control>}z{/Control}')
  expect(done).toHaveLength(12)
})

test('a long press on a box offers what can be done with it', async () => {
  // Only the two timer functions are replaced. They are given back when the test finishes, even if
  // it fails, so that later tests run on real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const drawing = new Drawing(flowboardOf('p', 'pressed'))
  render(
    <DrawingContext value={drawing}>
      <FlowboardMenu onTemplate={() => {}}>
        <div>
          <div className="react-flow__node" data-box="a">
            Box
          </div>
        </div>
      </FlowboardMenu>
    </DrawingContext>,
  )
  fireEvent.pointerDown(screen.getByText('Box'), { pointerType: 'touch' })
  // Lets the time of the long press pass at once; act has React render the opened menu before it
  // is read.
  act(() => void vi.runAllTimers())
  expect(screen.getAllByRole('menuitem').map(({ textContent }) => textContent)).toContainEqual(
    expect.stringContaining('Delete'),
  )
  // The press also selects the box, which is what the entries of the menu work on.
  expect([...drawing.selection.getState().nodes]).toEqual(['a'])
})

/**
 * Renders the inspector with defaults that a test can override. Nothing feeds onChange back into
 * the diagram, so each change is worked out from the diagram given at the start.
 */
function inspect(props: Partial<FlowboardInspectorProps>) {
  const onChange = vi.fn<FlowboardInspectorProps['onChange']>()
  render(
    <FlowboardInspector
      diagram={board}
      nodeIds={[]}
      edgeIds={[]}
      onConnect={() => {}}
      onSelectAll={() => {}}
      settings={{ grid: 'dots', spacing: 20 }}
      onSettings={() => {}}
      {...{ onChange }}
      {...props}
    />,
  )
  return onChange
}

test('the inspector changes the selected box alone, and a colour can be taken away again', async () => {
  const user = userEvent.setup()
  const diagram = apply(board, set('a', { data: { fill: '#ff0000' } }))
  const onChange = inspect({ diagram, nodeIds: ['a'] })
  await user.selectOptions(screen.getByLabelText('Shape'), 'diamond')
  expect(onChange.mock.lastCall![0]).toEqual(apply(diagram, set('a', { data: { shape: 'diamond' } })))
  await user.click(screen.getByRole('button', { name: 'Back to the theme color' }))
  // The diamond from before is not in here, because the inspector still holds the first diagram.
  // Taking the fill away from that one leaves the plain board.
  expect(onChange.mock.lastCall![0]).toEqual(board)
})

test('numbers can be typed digit by digit, also below the smallest one and below zero', async () => {
  const user = userEvent.setup()
  const onChange = inspect({ nodeIds: ['a'] })
  // On the way to 150 the field holds 1 and 15, and on the way to -50 a lone minus sign, which is
  // no number yet. The field must keep showing what was typed in between.
  for (const [name, typed] of [
    ['Width', '150'],
    ['X', '-50'],
  ] as const) {
    const field = screen.getByRole('spinbutton', { name })
    await user.tripleClick(field)
    await user.keyboard(typed)
    expect(field).toHaveProperty('value', typed)
  }
  // The width is missing from the last change for the same reason: each field starts from the
  // unchanged diagram.
  expect(onChange.mock.lastCall![0]).toEqual(apply(board, set('a', { position: { x: -50, y: 0 } })))
})

test('the board is cleared only after a question, and keeps what it was looked at with', async () => {
  const user = userEvent.setup()
  const viewport = { x: 1, y: 2, zoom: 1 }
  const onChange = inspect({ diagram: { ...board, viewport } })
  await user.click(screen.getByRole('button', { name: 'Clear the board' }))
  expect(onChange).not.toHaveBeenCalled()
  // The button in the question has the same name. findByRole fails on two matches, so the first
  // button must be out of reach while the question is open.
  await user.click(await screen.findByRole('button', { name: 'Clear the board' }))
  expect(onChange).toHaveBeenCalledExactlyOnceWith({ nodes: [], edges: [], viewport })
})
