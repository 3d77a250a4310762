/*
 * Tests the checklist panel as a person uses it, with `PretendChecklist` answering in place of the
 * service. A test opens a panel, clicks and types, and then compares the screen with what the
 * service was asked and what it holds. Setting `service.failure` makes the following requests
 * fail, and `holdUpdates` keeps a save pending so that presses during it can be tried.
 */
import type { ChecklistItem } from '@loomdesk/ipc/areas/checklist'
import { act, render, screen, waitFor, within } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import type { Workbench } from '../../contributions/index.ts'
import { AsMember } from '../projects/AsMember.fixture.tsx'
import { ToastHost } from '../ui/index.ts'
import { ChecklistPanel } from './ChecklistPanel.tsx'
import { PretendChecklist, taskOf } from './checklists.fixture.ts'
import { createChecklist } from './projectChecklists.ts'

/**
 * Also used to build the id in a played event, which has to name the list opened last.
 */
let opened = 0

const show = (id: string, onDeleted = () => {}) =>
  render(
    <AsMember>
      <ChecklistPanel projectId="project" checklistId={id} onDeleted={onDeleted} />
    </AsMember>,
  )

function open(items: ChecklistItem[], groups: string[] = []) {
  const service = new PretendChecklist(items, groups)
  bridge.answer(service.answers)
  // Gets one entry per call of `onDeleted`, so a test sees both whether and how often it was
  // called.
  const deleted: true[] = []
  // What one test has left unsaved must not come back in the next.
  const id = `list ${++opened}`
  const showAgain = () => show(id, () => deleted.push(true))
  // The rendering's own `unmount` and `container` are spread in and belong to the first panel.
  // `show` mounts another one with the same id, which meets the same unsaved state.
  return { service, deleted, show: showAgain, user: userEvent.setup(), ...showAgain() }
}

const titleOf = (task: string) => screen.findByRole('button', { name: task })
const field = (name: string) => screen.getByLabelText<HTMLInputElement>(name)

/** Lets the service answer changes of tasks only when the promise resolves. */
function holdUpdates(service: PretendChecklist): PromiseWithResolvers<void> {
  const held = Promise.withResolvers<void>()
  // Taken from the service before the bridge's answer is replaced, so the held version can still
  // pass the request on.
  const update = service.answers['checklist:updateItem'] as Function
  bridge.answer({
    'checklist:updateItem': async (request) => {
      // The service records a request only after this wait, so `changes` stays empty while updates
      // are held. Once resolved, later updates pass without delay.
      await held.promise
      return update(request)
    },
  })
  return held
}

test('a task is changed where it stands: closing it saves what the person has changed, and nothing else', async () => {
  const { service, user } = open([taskOf('Pack', { version: 3, detail: 'Boxes' }), taskOf('Clean')])
  await user.click(await titleOf('Pack'))
  await user.click(await titleOf('Clean'))
  // Opening a task and leaving it untouched sends nothing.
  expect(service.changes).toEqual([])

  await user.click(await titleOf('Pack'))
  await user.type(field('Comments'), 'On Friday')
  await user.click(await titleOf('Clean'))
  // The field belongs to whichever task is open, so its value shows when the panel has moved on
  // from "Pack".
  await waitFor(() => expect(field('Title').value).toBe('Clean'))
  expect(service.changes).toEqual([{ itemId: 'Pack', expectedVersion: 3, comments: 'On Friday' }])

  await user.clear(field('Title'))
  await user.click(await titleOf('Clean'))
  await screen.findByText('A task needs a title.')
  // The empty title is refused before a request is made, so the count is still that of the first
  // save.
  expect(service.changes).toHaveLength(1)
})

test('a new checklist opens where its first task is written, and takes no focus when it is opened again', async () => {
  const { answers, checklist } = new PretendChecklist([])
  bridge.answer({
    ...answers,
    'checklist:create': { ok: true, checklist },
    'checklist:list': { ok: true, checklists: [] },
  })
  const panels: ReturnType<typeof show>[] = []
  // Only what `createChecklist` needs here: `ask` supplies the name, and opening the item renders
  // its panel.
  const workbench = { ask: async () => 'Moving', openProjectItem: ({ id }: { id: string }) => panels.push(show(id)) }
  await act(() => createChecklist(workbench as unknown as Workbench, 'project'))
  const label = 'New task in “Without a group”'
  expect(document.activeElement).toBe(await screen.findByLabelText(label))

  // Has to go first, or two fields would carry the same label.
  panels[0]!.unmount()
  show(checklist.id)
  await screen.findByLabelText(label)
  // The unfinished new task outlives the panel, so its field is back, but `takesFocus` was cleared
  // when the field first got the focus.
  expect(document.activeElement).toBe(document.body)
})

test('a press on the title while the task is saved neither saves it twice nor closes it early', async () => {
  const { service, user } = open([taskOf('Pack')])
  const answer = holdUpdates(service)
  await user.click(await titleOf('Pack'))
  await user.type(field('Details'), 'Boxes')
  await user.click(await titleOf('Pack'))
  // The second press falls into the held save; the draft must still be on the screen after it.
  await user.click(await titleOf('Pack'))
  expect(field('Details').value).toBe('Boxes')
  answer.resolve()
  await waitFor(() => expect(screen.queryByLabelText('Details')).toBeNull())
  expect(service.changes).toHaveLength(1)
})

test('a task that is ticked off and closed at once is in no conflict with itself', async () => {
  const { service, user } = open([taskOf('Pack')])
  const answer = holdUpdates(service)
  await user.click(await titleOf('Pack'))
  await user.type(field('Details'), 'Boxes')
  // The tick and the closing both start from version 1. The tick is saved first and makes it 2,
  // and the queued save of the details then follows the person's own change and expects 2 instead
  // of 1.
  await user.click(screen.getByRole('checkbox'))
  await user.click(await titleOf('Pack'))
  answer.resolve()
  await waitFor(() => expect(screen.queryByLabelText('Details')).toBeNull())
  expect(service.checklist.items[0]).toMatchObject({ status: 'done', detail: 'Boxes' })
})

test('when an agent has changed the open task, the person reads both texts and the next save works', async () => {
  const { service, user } = open([taskOf('Pack', { detail: 'Boxes' })])
  await user.click(await titleOf('Pack'))
  await user.type(field('Details'), ' and bags')
  // No event is played, so the panel learns of version 2 only when its save, still expecting
  // version 1, is refused.
  service.write('Pack', { detail: 'Crates', status: 'review' })
  await user.click(await titleOf('Pack'))
  await screen.findByText('Somebody has changed this task meanwhile.')
  screen.getByText('Somebody else has written: Crates')
  // The details keep the person's text, while the status, which they had not touched, takes over
  // the other side's value.
  expect([field('Details').value, field('Status').value]).toEqual(['Boxes and bags', 'review'])

  await user.click(await titleOf('Pack'))
  await waitFor(() => expect(screen.queryByLabelText('Details')).toBeNull())
  // The retry builds on version 2 and names only the details, so the agent's status survives.
  expect(service.changes.at(-1)).toEqual({ itemId: 'Pack', expectedVersion: 2, detail: 'Boxes and bags' })
  expect(service.checklist.items[0]).toMatchObject({ detail: 'Boxes and bags', status: 'review' })
})

test('leaving the panel saves the open task, and what is refused is there again with its reason', async () => {
  // Rendered apart from the panel, so that the toast can still appear after the panel is
  // unmounted.
  render(<ToastHost />)
  const { service, user, unmount, show } = open([taskOf('Pack')])
  await user.click(await titleOf('Pack'))
  await user.type(field('Details'), 'Boxes')
  // Set before unmounting, since leaving the panel is what sends the save.
  service.failure = 'offline'
  unmount()
  await screen.findByText('“Pack” is not saved yet')
  service.failure = undefined
  const second = show()
  await within(second.container).findByText('The account service cannot be reached.')
  expect(field('Details').value).toBe('Boxes')
  // Leaving a second time tries the kept draft again, and now the service accepts it.
  second.unmount()
  await waitFor(() => expect(service.checklist.items[0]!.detail).toBe('Boxes'))
})

test('an open task that somebody deletes keeps what the person has written until they let it go', async () => {
  const { service, user } = open([taskOf('Pack'), taskOf('Clean')])
  await user.click(await titleOf('Pack'))
  await user.type(field('Details'), 'Boxes')
  // Replaces the list behind the panel's back; the event below makes the panel read it again.
  service.checklist = { ...service.checklist, items: [taskOf('Clean')] }
  await act(async () =>
    bridge.play({ kind: 'checklists-updated', payload: { projectId: 'project', checklistId: `list ${opened}` } }),
  )
  expect(field('Details').value).toBe('Boxes')
  // The attempt to save now fails, which brings up the button for discarding. Only after that
  // press does the deleted task disappear.
  service.failure = 'not_found'
  await user.click(await titleOf('Clean'))
  await user.click(await screen.findByRole('button', { name: 'Discard my changes' }))
  expect(screen.queryByRole('button', { name: 'Pack' })).toBeNull()
})

test('ticking is seen at once, builds on the presses before it and is taken back when it is refused', async () => {
  const { service, user } = open([taskOf('Pack', { version: 5 }), taskOf('Old', { status: 'discarded' })])
  render(<ToastHost />)
  const box = await screen.findByRole<HTMLInputElement>('checkbox', { name: 'Done: Pack' })
  await user.click(await titleOf('Pack'))
  await user.click(box)
  // Builds on the first press: "Pack" already shows as done, so this one asks for `in_progress`.
  // The first save raises version 5 to 6, which is what the second has to expect.
  await user.click(box)
  await waitFor(() =>
    expect(service.changes).toEqual([
      { itemId: 'Pack', expectedVersion: 5, status: 'done' },
      { itemId: 'Pack', expectedVersion: 6, status: 'in_progress' },
    ]),
  )
  // The changed status is no conflict for the open task.
  await user.type(field('Details'), 'x')
  // Two ticks have brought the task to version 7 since it was opened at 5, and the details must
  // still be saved without a conflict.
  await user.click(await titleOf('Pack'))
  await waitFor(() => expect(service.checklist.items[0]!.detail).toBe('x'))

  service.failure = 'not_allowed'
  await user.click(box)
  await screen.findByText('Your role in the organisation does not allow this.')
  // The task was `in_progress` before the refused press, so taking the change back leaves the box
  // empty.
  expect(box.checked).toBe(false)
  // Of the two tasks only one counts, because the discarded one is left out of the total.
  expect(screen.getByRole('progressbar', { name: 'Tasks done' }).getAttribute('aria-valuemax')).toBe('1')
})

test('tasks are added one after the other, and a failed one stays in its field', async () => {
  const { service, user } = open([], ['Kitchen'])
  const add = await screen.findByRole('button', { name: 'New task in “Kitchen”' })
  await user.click(add)
  expect(add.getAttribute('aria-expanded')).toBe('true')
  // The first Enter meets only blanks and sends nothing. The blanks stay in the field, so the
  // second one finds "  Table" and sends it trimmed.
  await user.keyboard('  {Enter}Table{Enter}')
  await titleOf('Table')
  // Typed without another click: the field has kept the focus and was emptied by the success.
  await user.keyboard('Chairs{Enter}')
  await titleOf('Chairs')
  expect(service.changes).toEqual([
    { title: 'Table', categoryId: 'Kitchen' },
    { title: 'Chairs', categoryId: 'Kitchen' },
  ])
  service.failure = 'offline'
  await user.keyboard('Lamp{Enter}')
  await screen.findByText('The account service cannot be reached.')
  // The title is cleared only after a success, so the refused one can be sent again.
  expect(screen.getByRole<HTMLInputElement>('textbox').value).toBe('Lamp')
})

test('deleting waits for a yes, and a name that is refused stays in its dialog', async () => {
  const { service, deleted, user } = open([taskOf('Pack')])
  // Picks an entry of the checklist's menu and returns queries limited to the dialog it opens, so
  // that equal texts elsewhere don't interfere.
  const choose = async (name: string) => {
    await user.click(await screen.findByRole('button', { name: 'Checklist menu' }))
    await user.click(await screen.findByRole('menuitem', { name }))
    return within(await screen.findByRole('dialog'))
  }
  const naming = await choose('New group…')
  service.failure = 'too_many_requests'
  await user.keyboard('Kitchen{Enter}')
  await naming.findByRole('alert')
  service.failure = undefined
  // Enter alone is enough, because the dialog still holds "Kitchen" after the refusal.
  await user.keyboard('{Enter}')
  await screen.findByRole('region', { name: 'Kitchen' })

  await user.click((await choose('Delete checklist')).getByRole('button', { name: 'Cancel' }))
  // Cancelling must not report a deletion; only the confirmed second round does.
  expect(deleted).toEqual([])
  await user.click((await choose('Delete checklist')).getByRole('button', { name: 'Delete for good' }))
  await waitFor(() => expect(deleted).toEqual([true]))
})

test('guests read every task and change none', async () => {
  // Set up without `open`, which would wrap the panel in `AsMember` and so allow changes.
  bridge.answer(new PretendChecklist([taskOf('Pack', { detail: 'Boxes' })]).answers)
  const user = userEvent.setup()
  render(<ChecklistPanel projectId="project" checklistId="guest" onDeleted={() => {}} />)
  await user.click(await titleOf('Pack'))
  expect(field('Details').closest('fieldset')?.disabled).toBe(true)
  // The title is the only button left: no menu, no adding and no deleting.
  expect(screen.getAllByRole('button').map(({ textContent }) => textContent)).toEqual(['Pack'])
})
