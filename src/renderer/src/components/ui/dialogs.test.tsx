/*
 * Tests the dialogs as a person meets them, through clicks, keys and the focus. Where a test
 * passes a constant `open`, the dialog stays up whatever it asks for, and an array collects each
 * request to close. The prompt test instead takes `ask` out of a rendered component and follows
 * the promises that it returns.
 */
import { act, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { useState } from 'react'
import { expect, test } from 'vitest'
import { Button, ConfirmModal, Modal, usePromptModal, type PromptOptions } from './index.ts'

test('a confirmation acts once, a cancelled one not at all, and the focus goes back to what opened it, also after a double click', async () => {
  const user = userEvent.setup()
  let deleted = 0
  function Page() {
    const [open, setOpen] = useState(false)
    return (
      <>
        <Button onClick={() => setOpen(true)}>Delete session</Button>
        <ConfirmModal
          open={open}
          onOpenChange={setOpen}
          title="Delete the session?"
          confirmLabel="Delete"
          cancelLabel="Keep"
          onConfirm={() => deleted++}
        />
      </>
    )
  }
  render(<Page />)
  const opener = screen.getByRole('button', { name: 'Delete session' })

  // Both rounds share one counter, so the totals are running ones: Keep leaves it at 0, then
  // Delete brings it to 1.
  for (const [choice, total] of [
    ['Keep', 0],
    ['Delete', 1],
  ] as const) {
    await user.click(opener)
    await user.click(screen.getByRole('button', { name: choice }))
    expect(screen.queryByText('Delete the session?')).toBeNull()
    expect(deleted).toBe(total)
    // The focus may come back a moment after the dialog has gone, hence the wait.
    await waitFor(() => expect(document.activeElement).toBe(opener))
    // `detail: 2` makes this the second press of a double click, which would move the focus from
    // the opener to the page. `fireEvent` returns false when a listener has prevented the default,
    // so false means that the focus stays.
    const mayTakeFocus = fireEvent.mouseDown(document.body, { detail: 2 })
    expect(mayTakeFocus).toBe(false)
  }
})

test('one Escape closes a dialog, also while a hint on one of its buttons is in sight', async () => {
  const user = userEvent.setup()
  const changes: boolean[] = []
  render(<Modal open onOpenChange={(open) => changes.push(open)} title="Report" />)
  await user.hover(screen.getByRole('button', { name: 'Close' }))
  // The hint has to be in sight before Escape is pressed, or the test would not cover the case of
  // two things that could take the key.
  await screen.findByRole('tooltip')
  await user.keyboard('{Escape}')
  // Exactly one request: an empty list would mean that the hint had used up the key.
  expect(changes).toEqual([false])
})

test('a dialog that cannot be dismissed has no way out of its own', async () => {
  const user = userEvent.setup()
  const asked: boolean[] = []
  const { rerender } = render(
    <Modal open title="Saving" dismissible={false} onOpenChange={(open) => asked.push(open)} />,
  )
  await user.keyboard('{Escape}')
  expect(screen.queryByRole('button')).toBeNull()
  expect(asked).toEqual([])

  // The same dialog without `dismissible={false}` shows that the silence before came from that
  // prop. Escape and the Close button each ask once, as `open` stays true in between.
  rerender(<Modal open title="Saved" onOpenChange={(open) => asked.push(open)} />)
  await user.keyboard('{Escape}')
  await user.click(screen.getByRole('button', { name: 'Close' }))
  expect(asked).toEqual([false, false])
})

// The attribute on the textarea marks it as a place that keeps its keys, and the focus must be in
// it when Escape is pressed.
test('Escape does not close a dialog from within a terminal, whose key it is', async () => {
  const user = userEvent.setup()
  const asked: boolean[] = []
  render(
    <Modal open title="Shell" onOpenChange={(open) => asked.push(open)}>
      <textarea data-global-shortcuts-disabled />
    </Modal>,
  )
  await user.click(screen.getByRole('textbox'))
  await user.keyboard('{Escape}')
  expect(asked).toEqual([])
})

test('prompts show one after the other, and end with nothing when their scope does', async () => {
  const user = userEvent.setup()
  let ask!: (options: PromptOptions) => Promise<string | null>
  function Page({ session }: { session: string }) {
    const prompt = usePromptModal(session)
    ask = prompt.ask
    return prompt.modal
  }
  const { rerender, unmount } = render(<Page session="one" />)

  // The promises are returned inside an array, because `act` would wait for a bare one, and that
  // settles only after the typing below.
  const [first, second] = await act(async () => [
    ask({ title: 'First', initialValue: 'draft' }),
    ask({ title: 'Second', initialValue: '  ' }),
  ])
  // Typing goes on after the initial value, which gives "draft of mine " with a space at the end;
  // the answer comes back trimmed.
  await user.type(screen.getByRole('textbox', { name: 'First' }), ' of mine {Enter}')
  expect(await first).toBe('draft of mine')

  // Only spaces: neither the button nor Enter sends them.
  expect(screen.getByRole('button', { name: 'Confirm' })).toHaveProperty('disabled', true)
  await user.keyboard('{Enter}')
  // Another scope ends the prompt that still waits. Its null also proves that the Enter before did
  // not send the spaces.
  rerender(<Page session="two" />)
  expect(await second).toBeNull()
  expect(screen.queryByRole('dialog')).toBeNull()

  const third = await act(async () => [ask({ title: 'Third' })])
  unmount()
  expect(await third[0]).toBeNull()
  // The `ask` kept from the removed component still answers, with null, so a late caller does not
  // wait forever.
  expect(await ask({ title: 'Fourth' })).toBeNull()
})
