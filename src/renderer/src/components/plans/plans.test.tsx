import type { PlanEdit, PlanItem } from '@loomdesk/ipc/areas/plan'
import { act, render, screen, within } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { beforeEach, expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { type Workbench, WorkbenchContext } from '../../contributions/index.ts'
import { toastStore } from '../ui/toasts.ts'
import { PlanPanel } from './PlanPanel.tsx'
import { planOf, taskOf } from './plans.fixture.ts'

let sessions = 0
let sessionId: string
let revision: number
let items: PlanItem[]
let edits: PlanEdit[][]

/** What an agent does meanwhile. */
const change = (next: PlanItem[]) =>
  act(async () => {
    items = next
    bridge.play({ kind: 'session-work-updated', sessionId, payload: planOf(sessionId, ++revision, items) })
  })

beforeEach(() => {
  sessionId = `plan-${++sessions}`
  revision = 0
  items = []
  edits = []
  toastStore.set([])
  bridge.answer({
    'profile:list': { profiles: [], errors: [] },
    'session:planGet': () => planOf(sessionId, revision, items),
    'session:planUserEdit'({ ops }) {
      edits.push(ops)
      for (const { op, id, title = id, ...fields } of ops) {
        if (op === 'add') items = [...items, taskOf(id, { title, ...(fields as object) })]
        else items = items.map((item) => (item.id === id ? { ...item, ...(fields as object) } : item))
      }
      return planOf(sessionId, ++revision, items)
    },
  })
})

const workbench = { now: () => ({ session: null }) } as unknown as Workbench

async function open(...plan: PlanItem[]) {
  items = plan
  render(
    <WorkbenchContext value={workbench}>
      <PlanPanel sessionId={sessionId} />
    </WorkbenchContext>,
  )
  await screen.findByRole('textbox', { name: 'New task' })
  return userEvent.setup()
}

const rows = () => screen.getAllByRole('listitem').map((row) => within(row).getAllByRole('button')[0]!.textContent)

test('people write one task after the other, and lose none that was refused', async () => {
  const user = await open()
  screen.getByText('This session has no tasks yet.')
  await user.type(screen.getByRole('textbox'), 'First{Enter}Second{Enter}{Enter}')
  expect(await screen.findByText('Second')).toBeTruthy()
  expect(edits.map(([edit]) => edit)).toEqual([
    { op: 'add', id: expect.stringMatching(/^u-/), title: 'First', status: 'pending', type: 'task' },
    expect.objectContaining({ title: 'Second' }),
  ])
  bridge.answer({
    'session:planUserEdit'() {
      throw new Error('You may not.')
    },
  })
  await user.type(screen.getByRole('textbox'), 'Third{Enter}')
  await expect.poll(() => toastStore.getState()).toMatchObject([{ description: 'You may not.' }])
  expect(screen.getByRole<HTMLTextAreaElement>('textbox').value).toBe('Third')
})

test('the list follows the agent while a task is open and another one is being written', async () => {
  const user = await open(
    taskOf('a', { title: 'Migrate', note: 'Slowly.' }),
    taskOf('b', { title: 'Backfill', dependsOn: ['a'] }),
  )
  await user.click(screen.getByRole('button', { name: 'Backfill' }))
  screen.getByText('Blocked by: Migrate')
  await user.type(screen.getByRole('textbox'), 'Half a sen')
  await change([
    ...items.map((item) => ({ ...item, ...(item.id === 'a' && { status: 'done' as const }) })),
    taskOf('c'),
  ])
  screen.getByText('1/3 done')
  expect(screen.queryByText('Blocked by: Migrate')).toBeNull()
  screen.getByRole('button', { name: 'Backfill', expanded: true })
  expect(screen.getByRole<HTMLTextAreaElement>('textbox').value).toBe('Half a sen')
  within(screen.getByRole('button', { name: 'c New' })).getByRole('img', { name: 'New' })
  expect(rows()).toEqual(['Backfill', 'c', 'Migrate'])

  await user.click(screen.getByRole('button', { name: 'Migrate' }))
  await user.click(screen.getByText('Slowly.'))
  expect(screen.queryByText('Slowly.')).toBeNull()
})

test('a task is marked as done, reopened and dropped, and a refusal is told', async () => {
  const user = await open(taskOf('a'), taskOf('b'))
  const choose = async (task: string, action: string) => {
    const row = screen.getByRole('button', { name: task }).closest('li')!
    await user.hover(screen.getByRole('button', { name: task }))
    await user.click(within(row).getByRole('button', { name: 'Task actions' }))
    await user.click(await screen.findByRole('menuitem', { name: action }))
  }
  await choose('b', 'Mark done')
  await choose('b', 'Reopen')
  await choose('a', 'Drop')
  expect(edits).toEqual([
    [{ op: 'update', id: 'b', status: 'done', completedAt: expect.any(Number) }],
    [{ op: 'update', id: 'b', status: 'pending' }],
    [{ op: 'update', id: 'a', status: 'dropped' }],
  ])
  expect(rows()).toEqual(['b'])
  bridge.answer({
    'session:planUserEdit'() {
      throw new Error('Somebody else works on it.')
    },
  })
  await choose('b', 'Mark done')
  expect(toastStore.getState()).toMatchObject([{ description: 'Somebody else works on it.' }])
})
