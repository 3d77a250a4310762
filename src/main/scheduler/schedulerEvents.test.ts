/*
 * Runs SchedulerEvents on a real repository with real watchers, while the store and the events
 * share a clock that the test moves by hand. Files are written until an event is logged, then the
 * status of each event tells whether it queued a run or was suppressed as the work of one. Later
 * the test swaps the automation on files for one on commits, to see that sync follows.
 */
import { join } from 'node:path'
import { ScheduleBook, SqliteCronStore } from '@loomdesk/engine-core/automations'
import { expect, onTestFinished, test } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { createRepository } from '../../../test/support/repository.ts'
import { SchedulerEvents } from './schedulerEvents.ts'

test('what a person changes or commits starts one run, and what its agent does there starts none', async () => {
  const { folder, write, commit } = createRepository(useFolder())
  const clock = { now: Date.parse('2026-03-02T08:00:00.000Z') }
  const now = () => clock.now
  const store = new SqliteCronStore({ dbPath: ':memory:', now })
  const book = new ScheduleBook(store)
  const errors: unknown[] = []
  const log = { error: (context: unknown) => errors.push(context) }
  // Short real waits, which keep the polls quick; the clock above does not drive them.
  const timing = { filesDebounceMs: 10, gitPollIntervalMs: 10 }
  const dataDir = join(folder, 'data')
  const events = new SchedulerEvents({ dataDir, getService: () => book, log, now, timing })
  onTestFinished(() => {
    events.stop()
    store.close()
  })
  const add = (eventType: string) =>
    book.createSchedule({ name: eventType, eventType, workspaceRoot: folder, timezone: 'UTC' }).scheduleId
  const findFileEvent = (path: string) =>
    book.listEventLogs().find(({ payload }) => (payload?.['paths'] as string[] | undefined)?.includes(path))
  const change = async (path: string) => {
    // Also writes inside the data directory, whose changes must never show up in an event; the
    // last check on files looks for that name.
    write({ 'data/automations.db': path, [path]: 'changed' })
    await expect.poll(() => findFileEvent(path)?.processingStatus).toBeDefined()
    return findFileEvent(path)?.processingStatus
  }
  const listDue = () => store.peekDueRuns({ nowIso: new Date(now()).toISOString() })
  // Plays one run from claim to completion, with the given work in between. It expects exactly one
  // due run, however many events came before.
  const work = async (whileAtWork: () => Promise<void>) => {
    const due = listDue()
    expect(due).toHaveLength(1)
    const { runId = '' } = due[0] ?? {}
    store.claimRun({ runId, nowIso: new Date(now()).toISOString(), leaseMs: 60_000 })
    await whileAtWork()
    store.completeRun(runId, { status: 'done' })
    // What is noticed right after a run still counts as its work.
    clock.now += 10_000
  }

  const mend = add('workspace.files.changed')
  events.start()
  // The folder is not watched at once.
  let attempts = 0
  await expect
    .poll(() => {
      // Each try writes a new file, because changes made before the watcher is ready go unnoticed.
      write({ [`first-${(attempts += 1)}`]: 'new' })
      return book.listEventLogs()
    })
    .not.toEqual([])
  expect(await change('person.ts')).toBe('queued')
  await work(async () => expect(await change('agent.ts')).toBe('suppressed'))
  expect(listDue()).toEqual([])
  expect(await change('again.ts')).toBe('queued')
  await work(async () => {})
  expect(JSON.stringify(book.listEventLogs())).not.toContain('automations.db')

  // With its automation paused, the folder is no longer wanted for file changes, so the sync below
  // ends that watcher.
  book.pauseSchedule(mend)
  add('git.head.changed')
  // Called by hand, as the timer would sync only after 30 seconds.
  events.sync()
  const listCommits = () => book.listEventLogs({ eventType: 'git.head.changed' })
  await expect
    .poll(() => {
      commit({ 'a.txt': `${(attempts += 1)}` })
      return listCommits()
    })
    .not.toEqual([])
  expect(errors).toEqual([])
})
