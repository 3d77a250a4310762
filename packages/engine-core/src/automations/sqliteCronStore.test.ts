/*
 * Exercises the store of automations, runs and events against real SQLite databases, most in
 * memory and some in a file. The tests follow a run through its life: an automation is created, a
 * run is queued, claimed under a lease, and then finished, requeued or tried again. Time is passed
 * in or comes from a clock that the tests set, so due times, leases and retries can be checked to
 * the millisecond. The rest covers revisions, tags, the event log and the upgrade of an older
 * file.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { loadSqliteDb } from '@loomdesk/engine-shared/db'
import { expect, onTestFinished, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import {
  type HubScheduleInput,
  runToExecution,
  ScheduleRevisionConflict,
  specToSchedule,
  SqliteCronStore,
} from './index.ts'

/**
 * 08:00 in Madrid, an hour before the daily automation is due.
 */
const START = Date.parse('2026-03-02T07:00:00.000Z')
/**
 * 10:00 in Madrid, when the fire of that day, at 08:00 UTC, is already an hour late.
 */
const LATER = '2026-03-02T09:00:00.000Z'
const DAILY: HubScheduleInput = {
  name: 'Failed builds',
  cronPattern: '0 9 * * *',
  timezone: 'Europe/Madrid',
  workspaceRoot: '/repo',
}

/** With a clock that only moves when it is told to. */
function openStore(dbPath = ':memory:') {
  // The store reads this object through a closure, so a test moves the store's time by setting
  // `now`.
  const clock = { now: START }
  const store = new SqliteCronStore({ dbPath, now: () => clock.now })
  onTestFinished(() => store.close())
  const enqueue = (specId: string, options = {}) => {
    // Gives each run of one store its own millisecond of queueing.
    clock.now += 1
    return store.enqueueRun({ specId, specRevision: 1, triggerKind: 'schedule', ...options })
  }
  // A claim takes its time from the argument and not from the clock. By default it holds from
  // 09:00 to 09:01 UTC.
  const claim = (runId: string, nowIso = LATER, leaseMs = 60_000) => store.claimRun({ runId, nowIso, leaseMs })
  return { store, clock, enqueue, claim }
}

test('an automation is changed by who has seen its newest state, and its runs outlive it', () => {
  const { store, enqueue } = openStore()
  const {
    externalId: id,
    specId,
    revision,
    nextRunAt,
  } = store.createHubSchedule({ ...DAILY, tools: [], cwd: '/repo/api' })
  // Madrid is one hour ahead of UTC in early March, so 9 o'clock there is 08:00 UTC.
  expect(nextRunAt).toBe('2026-03-02T08:00:00.000Z')
  expect(specToSchedule(store.getSchedule(id)!)).toMatchObject({
    enabled: true,
    mode: 'act',
    maxParallel: 1,
    cwd: '/repo/api',
  })

  const changed = store.updateHubSchedule(id, { prompt: 'Look again' }, revision)!
  // Only the prompt was given, so the pattern, the next time and even the empty list of tools have
  // to stay.
  expect(changed).toMatchObject({ revision: revision + 1, tools: [], scheduleExpr: '0 9 * * *', nextRunAt })
  // The revision seen first is now one behind. The refused change must leave no trace, which the
  // prompt shows below.
  expect(() => store.updateHubSchedule(id, { prompt: '' }, revision)).toThrow(
    new ScheduleRevisionConflict(id, revision, revision + 1),
  )
  expect(() => store.deleteHubSchedule(id, revision)).toThrow(`expected ${revision}, current ${revision + 1}`)
  expect(store.getSchedule(id)?.prompt).toBe('Look again')

  const { runId } = enqueue(specId)
  // Without a revision there is nothing to compare, and the deletion goes ahead.
  expect(store.deleteHubSchedule(id)).toBe(true)
  // What is already gone is answered with false or undefined, not with an error.
  expect([store.deleteHubSchedule(id), store.updateHubSchedule(id, {}), store.enqueueHubScheduleRun(id)]).toEqual([
    false,
    undefined,
    undefined,
  ])
  expect([store.listSchedules(), store.listScheduleRuns({ scheduleId: id }), store.listScheduleRuns()]).toEqual([
    [],
    [],
    [],
  ])
  // The lists go by automation and leave the run out, but it can still be read by its own id.
  expect(store.getRun(runId)?.specId).toBe(specId)
})

test('an automation with a tool that another version had can still be paused', () => {
  const { store } = openStore()
  const record = store.createHubSchedule(DAILY)
  // Written past the check of tool names, since `createHubSchedule` would refuse this one.
  store.upsertSpec({ ...record, spec: { ...record, tools: ['bygone'] } })
  const { externalId } = record
  // Pausing names no tools, so the stored ones are not checked again. Naming the same tool in a
  // change is refused.
  expect(store.updateHubSchedule(externalId, { enabled: false })).toMatchObject({ enabled: false, tools: ['bygone'] })
  expect(() => store.updateHubSchedule(externalId, { tools: ['bygone'] })).toThrow('unknown tool(s): bygone')
})

test('an automation that could never run is not kept', () => {
  const { store } = openStore()
  // The 31st of February never comes. The event type is added to the pattern of DAILY, which makes
  // two triggers, and the last entry is a date without time or offset.
  const wrong: [Partial<HubScheduleInput>, string][] = [
    [{ cronPattern: '0 0 31 2 *' }, 'No cron occurrence found'],
    [{ timezone: 'Marte/Olympus' }, 'Marte/Olympus'],
    [{ eventType: 'git.head.changed' }, 'exactly one of cronPattern or eventType'],
    [{ tools: ['read_files', 'fly'] }, 'unknown tool(s): fly'],
    [{ endsAt: '2026-12-31' }, 'endsAt must be a time with its offset'],
  ]
  for (const [fields, message] of wrong) expect(() => store.createHubSchedule({ ...DAILY, ...fields })).toThrow(message)
  expect(store.listSpecs({ includeRemoved: true })).toEqual([])
})

test('a pattern and an event take turns, and the end of an automation ends its times', () => {
  const { store, clock } = openStore()
  // The end is 08:00 UTC on 3 March, exactly the time of that day's fire.
  const { externalId: id, specId } = store.createHubSchedule({ ...DAILY, endsAt: '2026-03-03T09:00:00+01:00' })
  // In a change, a new event type replaces the pattern instead of clashing with it, and the next
  // time goes with the pattern.
  expect(store.updateHubSchedule(id, { eventType: 'git.head.changed' })).toMatchObject({ triggerKind: 'event' })
  expect(store.getSpec(specId)?.nextRunAt).toBe(undefined)
  expect(store.listEventSpecsForType('git.head.changed')).toHaveLength(1)

  // It is 13:00 in Madrid, so the fire of this day is past and the next one falls on the end
  // itself. That one still counts; the one after it, on 4 March, does not.
  clock.now = Date.parse('2026-03-02T12:00:00Z')
  const last = store.updateHubSchedule(id, { cronPattern: '0 9 * * *' })!
  expect(last.nextRunAt).toBe('2026-03-03T08:00:00.000Z')
  expect(store.nextRunAtWithin(last, Date.parse(last.nextRunAt!))).toBe(undefined)
  // Null clears a field, whereas leaving it out would keep it.
  expect(store.updateHubSchedule(id, { endsAt: null })?.endsAt).toBe(undefined)
})

test('automations are found by all of their tags', () => {
  const { store } = openStore()
  // "nightly" is there to show that tags are compared whole and not by their beginning.
  for (const tags of [['night', 'ci'], ['nightly'], ['night'], []]) store.createHubSchedule({ ...DAILY, tags })
  expect(store.listSchedules({ tags: ['night'] }).map(({ tags }) => tags)).toEqual([['night'], ['night', 'ci']])
  expect(store.listSchedules({ tags: ['ci', ' night '] })).toHaveLength(1)
  // A fraction as a limit still gives one automation rather than none.
  expect(store.listSchedules({ limit: 0.5 })).toHaveLength(1)
})

test('two processes on one file queue and run each fire once', () => {
  // Needs a file, because each connection to ":memory:" has a database of its own.
  const path = join(useFolder(), 'automations.db')
  const [first, second] = [openStore(path), openStore(path)]
  const { specId, nextRunAt: dueAt = '' } = first.store.createHubSchedule(DAILY)
  expect(second.store.listDueSpecs(LATER)).toHaveLength(1)
  const nextRunAt = '2026-03-03T08:00:00.000Z'
  const fires = [{ specId, specRevision: 1, triggerKind: 'schedule', scheduledFor: dueAt }]
  // Each store passes the due time that it has seen. The first moves the automation on to 3 March,
  // so the second no longer finds that time and queues nothing; without this comparison the fire
  // would be queued twice.
  const queued = [first, second].map(({ store }) => store.advanceSchedule(specId, dueAt, { nextRunAt, fires }))
  expect(queued).toMatchObject([[{ logicalFireKey: `${specId}:${dueAt}:schedule` }], undefined])

  const [run] = second.store.peekDueRuns({ nowIso: LATER })
  // Both ask for the same run, and the one that comes second gets no claim.
  const claims = [first, second].map(({ claim }) => claim(run!.runId))
  expect(claims).toMatchObject([{ run: { status: 'running', attempt: 1, attemptCount: 1 } }, undefined])
  expect(first.store.listDueSpecs(LATER)).toEqual([])

  // A fire with a reason to skip it is still recorded, as a cancelled run that carries the reason.
  // With no next time given, the problem says why the automation stands still.
  const missed = [{ ...fires[0]!, scheduledFor: nextRunAt, skipReason: 'missed' }]
  expect(first.store.advanceSchedule(specId, nextRunAt, { problem: 'No time is left', fires: missed })).toMatchObject([
    { status: 'cancelled', error: 'missed' },
  ])
  expect(first.store.getSpec(specId)).toMatchObject({ problem: 'No time is left' })
})

test('a run belongs to one claim at a time, and each claim is a new attempt', () => {
  const { store, enqueue, claim } = openStore()
  const { specId } = store.createHubSchedule(DAILY)
  const { runId, logicalFireKey } = enqueue(specId, { scheduledFor: LATER })
  // One millisecond before its time the run is not yet due.
  expect(store.peekDueRuns({ nowIso: '2026-03-02T08:59:59.999Z' })).toEqual([])

  // A lease of 200 ms is raised to a full second, so the claim lasts until 09:00:01.
  const { claimToken: stale, claimUntilAt } = claim(runId, LATER, 200)!
  expect(claimUntilAt).toBe('2026-03-02T09:00:01.000Z')
  expect(store.requeueRun({ runId, claimToken: stale, error: 'runner stopped before completion' })).toBe(true)
  // The logical key stays the same across attempts and names the fire, while the idempotency key
  // ends with the number of the attempt. The error of the earlier attempt is cleared by the new
  // claim.
  const { run, claimToken } = claim(runId)!
  expect(run).toMatchObject({ attempt: 2, logicalFireKey, idempotencyKey: `${logicalFireKey}:attempt-2` })
  expect(run.error).toBe(undefined)

  const until = '2026-03-02T10:00:00.000Z'
  // A renewal needs the token of the current claim and, where an owner is named, the right one.
  // The default owner is made of "host" and the process id.
  expect(store.renewClaim(runId, stale, until)).toBe(false)
  expect(store.renewClaim(runId, claimToken, until, 'somebody else')).toBe(false)
  expect(store.renewClaim(runId, claimToken, until, `host:${process.pid}`)).toBe(true)
  // The holder of the old token must not end a run that has since been claimed anew.
  expect(store.completeRun(runId, { status: 'failed', claimToken: stale })).toBe(false)
  expect(store.completeRun(runId, { status: 'done', claimToken, costUsd: 0.25, completedAtIso: until })).toBe(true)
  expect(store.renewClaim(runId, claimToken, until)).toBe(false)
  // Claimed at 09:00 and completed at 10:00, which makes 3,600,000 ms. The status "done" is shown
  // as "success".
  expect(runToExecution(store.getRun(runId)!, 'sched')).toMatchObject({
    status: 'success',
    attempt: 2,
    costUsd: 0.25,
    durationMs: 3_600_000,
  })
})

test('what a dead process leaves is taken up again only where that does no harm', () => {
  const { store, clock, enqueue, claim } = openStore()
  const { specId } = store.createHubSchedule(DAILY)
  // The two runs differ only in whether their work may be repeated, and that alone decides what
  // becomes of them.
  const runs = [{}, { targetIdempotent: true }].map((options) => enqueue(specId, options).runId)
  for (const runId of runs) claim(runId)
  // A second before the leases end, nothing may be touched. At 09:01:00 exactly they count as
  // expired.
  clock.now = Date.parse('2026-03-02T09:00:59Z')
  expect(store.reconcileExpiredLeases()).toEqual({ requeued: 0, failed: 0 })
  clock.now = Date.parse('2026-03-02T09:01:00Z')
  expect(store.reconcileExpiredLeases()).toEqual({ requeued: 1, failed: 1 })
  expect(runs.map((runId) => store.getRun(runId))).toMatchObject([
    {
      status: 'failed',
      error: 'lease expired; non-idempotent target was not replayed',
      completedAt: '2026-03-02T09:01:00.000Z',
    },
    { status: 'queued', error: 'lease expired; idempotent target recovered after crash' },
  ])
})

test('a failed run is tried again as often as was wanted, and waits longer each time', () => {
  const { store, clock, enqueue, claim } = openStore()
  // Two retries come on top of the first attempt, which makes three attempts in all.
  const { specId } = store.createHubSchedule({ ...DAILY, retryMaxAttempts: 2, retryMaxDelayMs: 1500 })
  const { runId } = enqueue(specId, { targetIdempotent: true })
  const delays = [1, 2, 3].map(() => {
    // The first claim is made at LATER, the others at the time for which the retry was set.
    claim(runId, store.getRun(runId)?.retryAt ?? LATER)
    return store.scheduleRetry(runId, { error: 'x'.repeat(2000), nowMs: clock.now }) && store.getRun(runId)!.retryAt
  })
  const inMs = (delay: number) => new Date(clock.now + delay).toISOString()
  // The clock stands still, so both waits count from the same moment. The second is held at the
  // maximum of 1500 ms, and the third request is refused.
  expect(delays).toEqual([inMs(1000), inMs(1500), false])
  // A refused retry changes nothing: the run is still running, and the caller has to finish it.
  expect(store.getRun(runId)).toMatchObject({ status: 'running', attempt: 3 })

  // This run was not marked as repeatable, so it gets no retry although its automation allows two.
  const { runId: onlyOnce } = enqueue(specId)
  claim(onlyOnce)
  expect(store.scheduleRetry(onlyOnce, { error: 'failed' })).toBe(false)
})

test('due runs come in their order, once their retry has waited, and those of a busy automation hide no others', () => {
  const { store, enqueue } = openStore()
  const [busy, other] = [store.createHubSchedule(DAILY).specId, store.createHubSchedule(DAILY).specId]
  // The run with the retry time is queued first. It is passed over until LATER and then takes its
  // place at the front again.
  const [retried, first, second] = [enqueue(other, { retryAt: LATER }), enqueue(busy), enqueue(busy)]
  const peek = (options: object) => store.peekDueRuns({ nowIso: LATER, ...options }).map(({ runId }) => runId)
  expect(peek({ nowIso: '2026-03-02T08:59:59.999Z' })).toEqual([first.runId, second.runId])
  expect(peek({ limit: 2 })).toEqual([retried.runId, first.runId])
  expect(peek({ exceptSpecIds: [busy] })).toEqual([retried.runId])
})

test('each automation names its newest run, also when old ones are deleted', () => {
  const { store, enqueue } = openStore()
  const [a, b] = [store.createHubSchedule(DAILY), store.createHubSchedule(DAILY)]
  const [old, newest, ofB] = [enqueue(a.specId), enqueue(a.specId), enqueue(b.specId)]
  const listLast = () => [...store.lastRunByScheduleId()].map(([id, { runId }]) => [id, runId])
  expect(listLast()).toEqual([
    [a.externalId, newest.runId],
    [b.externalId, ofB.runId],
  ])
  expect(store.listScheduleRuns({ scheduleId: a.externalId, limit: 1 })).toMatchObject([{ runId: newest.runId }])
  expect(store.listScheduleRuns({ scheduleId: 'unknown' })).toEqual([])

  for (const { runId } of [newest, ofB]) store.completeRun(runId, { status: 'done', completedAtIso: LATER })
  // Both were completed at the same time, and the one that was queued last comes first.
  expect(store.listRuns({ status: ['done', 'failed'] }).map(({ runId }) => runId)).toEqual([ofB.runId, newest.runId])
  // The limit is exclusive: runs completed exactly at LATER stay.
  expect(store.cleanupTerminalRuns({ beforeIso: LATER })).toEqual([])
  const deleted = store.cleanupTerminalRuns({ beforeIso: '2026-04-02T09:00:00.000Z' })
  expect(deleted.map(({ runId }) => runId)).toEqual([newest.runId, ofB.runId])
  // The older run is still queued and so was not deleted; it becomes the newest again. The other
  // automation has no run left and drops out.
  expect(listLast()).toEqual([[a.externalId, old.runId]])
})

test('an event is logged once, and the runs that it has set off are found by its key', () => {
  const { store, clock, enqueue } = openStore()
  // Null takes away the pattern of DAILY, because an automation may have only one trigger.
  const { specId } = store.createHubSchedule({ ...DAILY, cronPattern: null, eventType: 'build' })
  const event = { eventId: 'e1', eventType: ' build ', source: 'ci', occurredAt: ' ', subject: ' ', dedupeKey: 'main' }
  const receivedAtIso = '2026-03-02T07:00:00.000Z'
  const { record } = store.insertEventLog({ ...event, payload: { n: 1 } }, { receivedAtIso })
  expect(record).toMatchObject({ eventType: 'build', occurredAt: receivedAtIso, payload: { n: 1 } })
  // The same event id gives back the first record with its payload of 1, and the second payload is
  // dropped.
  expect(store.insertEventLog({ ...event, payload: { n: 2 } })).toEqual({ record, created: false })
  expect(() => store.insertEventLog({ ...event, source: ' ' })).toThrow('automation event requires source')

  // The run holds only the id of its event. The key "main" is found by way of the logged event.
  const { runId } = enqueue(specId, { triggerKind: 'event', triggerEventId: 'e1' })
  expect(store.hasRecentEventRunForDedupe(specId, 'main', receivedAtIso)).toBe(true)
  expect(store.hasRecentEventRunForDedupe(specId, 'other', receivedAtIso)).toBe(false)
  // A window that begins at the very millisecond in which the clock stood when the run was queued
  // no longer holds the run.
  expect(store.hasRecentEventRunForSpec(specId, '2026-03-02T07:00:00.001Z')).toBe(false)
  expect(store.findQueuedEventRunForDedupe(specId, 'main')?.runId).toBe(runId)
  const newer = { triggerEventId: 'e2', scheduledFor: LATER }
  // While it is queued, the run can be moved to a newer event and a later time. Once cancelled, it
  // no longer can.
  expect(store.updateQueuedEventRunForDebounce(runId, newer)).toMatchObject(newer)
  store.completeRun(runId, { status: 'cancelled' })
  expect(store.updateQueuedEventRunForDebounce(runId, newer)).toBe(undefined)

  for (const eventId of ['e2', 'e3', 'e4']) store.insertEventLog({ ...event, eventId }, { receivedAtIso })
  // The debounce has moved the run from "e1" to "e2", which leaves "e1" free. So "e1" and "e3" are
  // the two that are deleted.
  for (const eventId of ['e1', 'e2', 'e3']) store.updateEventLogProcessing(eventId, { status: 'suppressed' })
  clock.now += 1000
  // A run still points to "e2", and nobody knows yet what becomes of "e4".
  expect(store.cleanupEventLog({ beforeIso: LATER })).toBe(2)
  expect(store.listEventLogs().map(({ eventId }) => eventId)).toEqual(['e4', 'e2'])
})

test('an earlier database is brought up to date, with a copy beside it', () => {
  const folder = useFolder()
  const path = join(folder, 'automations.db')
  const listCopies = () => readdirSync(folder).filter((name) => name.endsWith('.bak'))
  // Neither a new file nor one that is already up to date gets a copy.
  openStore(path)
  openStore(path)
  expect(listCopies()).toEqual([])

  const old = join(folder, 'old.db')
  const db = loadSqliteDb(old)
  // The table has only a few of the columns, and its tags hold a blank, a number and padding. The
  // upgrade has to fill in defaults and still read the tags as "a" and "b".
  db.exec(`CREATE TABLE cron_specs (spec_id TEXT PRIMARY KEY, external_id TEXT, trigger_kind TEXT, removed INTEGER,
      tags_json TEXT, created_at TEXT);
    INSERT INTO cron_specs VALUES ('s1', 'one', 'schedule', 0, '["a", " ", 1, " b "]', '2026-01-01T00:00:00.000Z')`)
  db.close()
  const { store } = openStore(old)
  expect(store.getSchedule('one')).toMatchObject({ tags: ['a', 'b'], revision: 1, retryMaxAttempts: 0, enabled: false })
  const copies = listCopies()
  expect(copies).toEqual([expect.stringMatching(/^old\.db\.pre-v1-\d+\.bak$/)])
  // Opened without the store, which would bring the copy up to date as well.
  const copy = loadSqliteDb(join(folder, copies[0]!))
  onTestFinished(() => copy.close())
  expect(copy.prepare('SELECT * FROM cron_specs').all()).toHaveLength(1)
})
