/*
 * Checks the sentences and times that the presenter makes for automations, runs and statistics.
 * Automations are created in a real store first, so their next run is worked out by the engine,
 * while runs are plain objects that vary one sample. Whole sentences are compared, since their
 * order and what they leave out matter as much as the words.
 */
import {
  type HubScheduleInput,
  type ScheduleExecution,
  ScheduleBook,
  SqliteCronStore,
} from '@loomdesk/engine-core/automations'
import { expect, onTestFinished, test } from 'vitest'
import { presentSchedulerExecution, presentSchedulerSchedule, presentSchedulerStats } from './schedulerPresenter.ts'

const DUE = Date.parse('2026-03-02T08:00:00.000Z')
const EXECUTION: ScheduleExecution = {
  executionId: 'crun_1',
  scheduleId: 'sched_1',
  triggeredAt: DUE,
  status: 'success',
  attempt: 1,
}

function present(input: Partial<HubScheduleInput>, locale: string, lastExecution?: ScheduleExecution) {
  // The clock stands one minute before 8:00, so the next run of a daily 8:00 schedule is exactly
  // DUE.
  const store = new SqliteCronStore({ dbPath: ':memory:', now: () => DUE - 60_000 })
  onTestFinished(() => store.close())
  const schedule = { name: 'Repaso', timezone: 'UTC', workspaceRoot: '/repo', scheduleLabel: 'cada día', ...input }
  const { scheduleId } = new ScheduleBook(store).createSchedule(schedule)
  return presentSchedulerSchedule(store.getSchedule(scheduleId)!, lastExecution, locale)
}

test('an automation is told in a sentence, in the language of the person', () => {
  const daily = { cronPattern: '0 8 * * *' }
  // A timeout is no result of its own for the person: it is told as failed.
  const active = present(daily, 'es', { ...EXECUTION, status: 'timeout' })
  expect(active).toMatchObject({ lastResult: 'failed', nextExecution: { at: '2026-03-02T08:00:00.000Z' } })
  expect(active.accessibleLabel).toBe(
    'Repaso, activa, cada día, zona UTC, próxima lunes, 2 de marzo de 2026, 8:00, último resultado fallida',
  )
  // The schedule label is shown as it was written, even in another language. A paused automation
  // has no next run.
  expect(present({ ...daily, enabled: false }, 'en').accessibleLabel).toBe(
    'Repaso, paused, cada día, timezone UTC, next no next execution',
  )
  // The event takes the place of the label, and neither timezone nor next run is told.
  expect(present({ eventType: 'git.head.changed' }, 'en').accessibleLabel).toBe(
    'Repaso, enabled, on event git.head.changed',
  )
})

/**
 * Madrid is one hour ahead of UTC in early March, so 8:00 is told as 9:00.
 */
const show = (fields: Partial<ScheduleExecution>, locale?: string) =>
  presentSchedulerExecution({ ...EXECUTION, ...fields }, { timezone: 'Europe/Madrid', locale }).accessibleLabel

test('a run is told with what is out of the ordinary', () => {
  // 59,500 ms are rounded to 60 seconds before they are split, which gives 1 min 0 s and not 0 min
  // 60 s.
  expect(show({ attempt: 2, durationMs: 59_500 }, 'es')).toMatch(/ 9:00, correcta, intento 2, duró 1 min 0 s$/)
  // Below a second the milliseconds are told, and a first attempt is not mentioned.
  expect(show({ durationMs: 999 })).toMatch(/, succeeded, took 999 ms$/)
  // 125,000 ms are 2 minutes and 5 seconds. The marker for translation is cut from the message.
  expect(show({ status: 'failed', errorMessage: 'No network ⟦i18n:network⟧', durationMs: 125_000 })).toMatch(
    /^Run on .*, failed, took 2m 5s, error: No network$/,
  )
})

test('the last failure of an automation is told with its end, or with its time if it never ended', () => {
  const stats = { scheduleId: 'sched_1', totalRuns: 2, successRate: 0.5 }
  const present = (lastFailure: ScheduleExecution) => presentSchedulerStats({ ...stats, lastFailure }).lastFailureAt
  expect([present({ ...EXECUTION, endedAt: DUE + 1000 }), present(EXECUTION)]).toEqual([
    '2026-03-02T08:00:01.000Z',
    '2026-03-02T08:00:00.000Z',
  ])
})
