/*
 * Runs SchedulerControl against a real ScheduleBook on an in-memory store, so the numbers come
 * from stored records. The broadcast payloads land in one array, which shows who is told of a
 * change. The methods used here ask nobody for approval, so the cast can leave out the other
 * needs.
 */
import { ScheduleBook, SqliteCronStore } from '@loomdesk/engine-core/automations'
import { expect, onTestFinished, test } from 'vitest'
import { SchedulerControl } from './schedulerControl.ts'

function openControl() {
  const store = new SqliteCronStore({ dbPath: ':memory:' })
  onTestFinished(() => store.close())
  const book = new ScheduleBook(store)
  const told: unknown[] = []
  const control = new SchedulerControl({
    getService: () => book,
    getLocale: () => 'en',
    broadcast: ({ payload }) => void told.push(payload),
    onSchedulesChanged() {},
  } as Partial<ConstructorParameters<typeof SchedulerControl>[0]> as ConstructorParameters<typeof SchedulerControl>[0])
  const make = (name: string, enabled: boolean, metadata = {}) =>
    book.createSchedule({ name, enabled, metadata, cronPattern: '0 8 * * *', timezone: 'UTC', workspaceRoot: '/repo' })
  return { store, control, told, make }
}

test('an automation is listed and counted, and its tasks stay in use, however many come later', () => {
  const { control, make } = openControl()
  make('first', true, { workflow: { workflowId: 'w', version: 1 } })
  // The newest come first, so 200 later ones push the first to the very end, where a default limit
  // would lose it.
  for (let count = 0; count < 200; count++) make('later', false)
  expect(control.findWorkflowUser('w', 1)).toBe('first')
  expect(control.list().at(-1)).toMatchObject({ name: 'first' })
  expect(control.readStatus()).toEqual({ total: 201, paused: 200 })
})

test('all automations are paused and resumed at once, but for those that never run', () => {
  const { store, control, told, make } = openControl()
  const { scheduleId } = make('one', true)
  make('two', false)
  const { scheduleId: broken } = make('broken', true)
  // Gives the automation a problem, which takes it out of both counts and makes setAllEnabled pass
  // over it.
  store.advanceSchedule(store.getSchedule(broken)!.specId, store.getSchedule(broken)!.nextRunAt!, {
    problem: 'Its time never comes.',
    fires: [],
  })
  expect(control.readStatus()).toEqual({ total: 2, paused: 1 })
  control.setAllEnabled(false)
  expect(control.readStatus()).toEqual({ total: 2, paused: 2 })
  // One message only: the second was paused already and the broken one is skipped.
  expect(told).toMatchObject([{ status: 'accepted', operation: 'pause', scheduleId }])
  control.setAllEnabled(true)
  expect(control.readStatus()).toEqual({ total: 2, paused: 0 })
})
