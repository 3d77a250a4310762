/*
 * Runs the book on an in-memory store with a fixed clock. The first test follows the checks made
 * on creating, changing and resuming an automation; the second ends some runs and reads the
 * history and its statistics.
 */
import { expect, onTestFinished, test } from 'vitest'
import { type HubScheduleInput, ScheduleBook, SqliteCronStore } from './index.ts'

const DAILY: HubScheduleInput = { name: 'Daily', cronPattern: '0 9 * * *', timezone: 'UTC', workspaceRoot: '/repo' }

function openBook() {
  const store = new SqliteCronStore({ dbPath: ':memory:', now: () => Date.parse('2026-03-02T08:00:00Z') })
  onTestFinished(() => store.close())
  return new ScheduleBook(store)
}

test('an automation that could not run is refused, and one without a folder can only rest', () => {
  const book = openBook()
  const refuse = (input: Partial<HubScheduleInput>, message: string) =>
    expect(() => book.createSchedule({ ...DAILY, ...input })).toThrow(message)
  refuse({ eventType: 'git.head.changed' }, 'exactly one of cronPattern or eventType')
  refuse({ cronPattern: undefined }, 'exactly one of cronPattern or eventType')
  // A blank pattern counts as absent, so the check for exactly one passes. The untrimmed text is
  // still not empty, though, and goes to the pattern check, which refuses it.
  refuse({ cronPattern: '  ', eventType: 'git.head.changed' }, '5')
  refuse({ workspaceRoot: ' ' }, 'workspaceRoot is required for schedules')

  const { scheduleId } = book.createSchedule(DAILY)
  expect(() => book.updateSchedule(scheduleId, { workspaceRoot: ' ' })).toThrow('workspaceRoot is required for enabled')
  // Allowed because the same change switches the automation off; the folder is demanded only if it
  // ends up enabled.
  book.updateSchedule(scheduleId, { workspaceRoot: '', enabled: false })
  // Resuming sends no folder, so the stored one, now empty, is checked.
  expect(() => book.resumeSchedule(scheduleId)).toThrow('workspaceRoot is required for enabled schedules')
  expect(book.getSchedule(scheduleId)?.enabled).toBe(false)
  expect(book.pauseSchedule('sched_gone')).toBeUndefined()
})

test('the history counts what has ended, and an unknown automation has none', () => {
  const book = openBook()
  const { scheduleId } = book.createSchedule(DAILY)
  book.createSchedule({ ...DAILY, name: 'Another' })
  // Four runs are queued but only three named; the fourth never ends.
  const [first, second, third] = [1, 2, 3, 4].map(() => book.triggerScheduleNowDetached(scheduleId)!.executionId)
  // The result is spread last, so its own status replaces 'done'.
  const end = (runId = '', result: object) => book.store.completeRun(runId, { status: 'done', ...result })
  end(first, { tokensUsed: 10, costUsd: 0.5 })
  end(second, { tokensUsed: 5 })
  end(third, { status: 'failed', error: 'No network' })

  const { lastFailure, ...stats } = book.getScheduleStats(scheduleId)
  // The queued run counts in the total but not in the rate: 2 successes of 3 ended runs. Tokens
  // are 10 + 5, as the failed run reports none.
  expect(stats).toEqual({ scheduleId, totalRuns: 4, successRate: 2 / 3, tokensUsed: 15, costUsd: 0.5 })
  expect(lastFailure?.errorMessage).toBe('No network')
  expect(book.listScheduleExecutions({ scheduleId, status: 'success' }).map(({ executionId }) => executionId)).toEqual([
    second,
    first,
  ])
  // Sums over no values are left out instead of shown as zero.
  expect([book.listScheduleExecutions({ scheduleId: 'sched_gone' }), book.getScheduleStats('sched_gone')]).toEqual([
    [],
    { scheduleId: 'sched_gone', totalRuns: 0, successRate: 0 },
  ])
  // No run status stands for 'timeout', so the answer is empty without asking the store.
  expect(book.listScheduleExecutions({ status: 'timeout' })).toEqual([])
  // The newest run is the fourth, still queued, which reads as 'pending'.
  expect(book.getLastExecutions().get(scheduleId)?.status).toBe('pending')
})
