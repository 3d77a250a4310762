import { ScheduleBook, SqliteCronStore } from '@loomdesk/engine-core'
import { expect, onTestFinished, test } from 'vitest'
import { SchedulerControl } from './schedulerControl.ts'

test('all automations are paused and resumed at once, but for those that never run', () => {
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
  const make = (name: string, enabled: boolean) =>
    book.createSchedule({ name, enabled, cronPattern: '0 8 * * *', timezone: 'UTC', workspaceRoot: '/repo' })
  const { scheduleId } = make('one', true)
  make('two', false)
  const { scheduleId: broken } = make('broken', true)
  store.advanceSchedule(store.getSchedule(broken)!.specId, store.getSchedule(broken)!.nextRunAt!, {
    problem: 'Its time never comes.',
    fires: [],
  })
  expect(control.readStatus()).toEqual({ total: 2, paused: 1 })
  control.setAllEnabled(false)
  expect(control.readStatus()).toEqual({ total: 2, paused: 2 })
  expect(told).toMatchObject([{ status: 'accepted', operation: 'pause', scheduleId }])
  control.setAllEnabled(true)
  expect(control.readStatus()).toEqual({ total: 2, paused: 0 })
})
