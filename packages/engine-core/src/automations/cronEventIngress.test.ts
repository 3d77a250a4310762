/*
 * Tests how automation events are named, normalised and filtered, and how an ingested event
 * queues, merges or suppresses runs. The catalogue and filter tests call pure functions; the
 * others go through a schedule book over an in-memory store whose clock moves only by hand. There
 * an event is told, the waiting run is claimed and sometimes completed, and later events are
 * judged by the runs and events already stored. Order therefore matters within these tests: each
 * step relies on the rows and the clock left by the one before.
 */
import { expect, onTestFinished, test } from 'vitest'
import {
  type AutomationEvent,
  AUTOMATION_EVENT_CAUSES_ATTRIBUTE,
  AUTOMATION_EVENT_ORIGIN_ATTRIBUTE,
  AUTOMATION_EVENT_RUN_FINISHED,
  AUTOMATION_EVENT_WORKSPACE_FILES_CHANGED,
  AutomationEventCatalog,
  matchesExpected,
  normalizeEvent,
  resolveFilterValue,
} from './automationEvents.ts'
import type { HubScheduleInput } from './hubSchedule.ts'
import { ScheduleBook } from './scheduleBook.ts'
import { SqliteCronStore } from './sqliteCronStore.ts'

const START = Date.parse('2026-03-02T08:00:00.000Z')

/**
 * Each call has its own database, clock and event counter, so one test can open two books that do
 * not affect each other.
 */
function openBook() {
  const clock = { now: START }
  // The store reads the clock through a closure, so raising `clock.now` moves arrival times,
  // windows and due times together.
  const store = new SqliteCronStore({ dbPath: ':memory:', now: () => clock.now })
  onTestFinished(() => store.close())
  const book = new ScheduleBook(store)
  let events = 0
  return {
    book,
    clock,
    store,
    /** Answers the public id. */
    add: (name: string, eventType: string, fields: Partial<HubScheduleInput> = {}) =>
      book.createSchedule({ name, eventType, workspaceRoot: '/repo', timezone: 'UTC', ...fields }).scheduleId,
    // Each event gets a fresh id, since a known id would be answered as a duplicate. The dedupe
    // key stays the same, which is what lets separate events share a debounced run or fall into
    // one dedupe window.
    tellFiles: (fields: Partial<AutomationEvent> = {}) =>
      book.ingestEvent({
        eventId: `files-${(events += 1)}`,
        eventType: AUTOMATION_EVENT_WORKSPACE_FILES_CHANGED,
        source: 'workspace',
        workspaceRoot: '/repo',
        dedupeKey: 'files:/repo',
        ...fields,
      }),
    /** Takes up the run that waits, if there is one. */
    beginRun() {
      const nowIso = new Date(clock.now).toISOString()
      // Only runs that are due at the clock's time are offered, so a debounced run needs the clock
      // moved first.
      const [run] = store.peekDueRuns({ nowIso })
      return run && store.claimRun({ runId: run.runId, nowIso, leaseMs: 60_000 })?.run
    },
  }
}

test('the catalogue knows the types of plug-ins, which replace none of its own', () => {
  const catalog = new AutomationEventCatalog(() => [
    { eventType: 'git.head.changed', source: 'plug-in', description: 'Other' },
    { eventType: ' build.failed ', source: 'ci' },
    { eventType: ' ', source: 'ci' },
  ])
  expect(catalog.list().map(({ eventType, source }) => `${eventType} ${source}`)).toEqual([
    'automation.run.finished automation',
    'build.failed ci',
    'git.head.changed git',
    'workspace.files.changed workspace',
  ])
  // Lookup ignores surrounding blanks but not case, as the next check shows.
  expect(catalog.has('build.failed ')).toBe(true)
  expect(() => catalog.assertKnown('Git.Head.Changed')).toThrow(
    'Unknown automation event type "Git.Head.Changed". Known types: automation.run.finished, build.failed, git.head.changed, workspace.files.changed',
  )
})

test('events from outside lose what cannot be meant', () => {
  // The time cannot be parsed and the key is blank: the first falls back to the time passed in,
  // the second is built from type, source and id.
  const event = { eventId: ' e1 ', eventType: 'build', source: 'ci', occurredAt: 'soon', dedupeKey: ' ' }
  const strange = { ...event, payload: ['x'], subject: 5 } as unknown as AutomationEvent
  expect(normalizeEvent(strange, 'now')).toEqual({
    eventId: 'e1',
    eventType: 'build',
    source: 'ci',
    occurredAt: 'now',
    dedupeKey: 'build:ci:e1',
  })
  // With a subject, the built key uses it instead of the id, so different events about one subject
  // share a key. The offset is converted too: 09:00+01:00 becomes 08:00Z.
  const named = { ...event, subject: 'main', occurredAt: '2026-03-02T09:00:00+01:00' }
  expect(normalizeEvent(named, 'now')).toMatchObject({
    dedupeKey: 'build:ci:main',
    occurredAt: '2026-03-02T08:00:00.000Z',
  })
})

test('filters find what an event says, and compare without conversion', () => {
  const event = {
    eventId: 'e1',
    eventType: 'build',
    source: 'ci',
    attributes: { source: 'own', 'a.b': 1 },
    payload: { paths: ['a.ts'], run: { status: 'failed', runId: 'r' }, ended: null },
  }
  // An attribute wins over the event's own field of that name, so `source` gives `own` and not
  // `ci`. A key with a dot is first tried as a whole, and null stays distinct from a missing
  // value.
  const found = ['source', 'a.b', 'paths', 'payload.paths', 'run.status', 'eventType', 'payload.ended', 'missing'].map(
    (key) => resolveFilterValue(event, key),
  )
  expect(found).toEqual(['own', 1, ['a.ts'], ['a.ts'], 'failed', 'build', null, undefined])
  // A list on either side matches when it holds the other value. An expected object needs only its
  // own keys to agree, so the extra `runId` does no harm.
  expect(matchesExpected('b', ['a', 'b'])).toBe(true)
  expect(matchesExpected(['a', 'b'], 'b')).toBe(true)
  expect(matchesExpected(event.payload.run, { status: 'failed' })).toBe(true)
  expect(matchesExpected('failed', { status: 'failed' })).toBe(false)
  expect(matchesExpected(1, '1')).toBe(false)
})

test('an event starts the automations that wait for it, in its folder alone, and once', () => {
  const { add, book, store, tellFiles } = openBook()
  const fits = add('fits', AUTOMATION_EVENT_WORKSPACE_FILES_CHANGED, { eventFilters: { extensions: ['.ts', '.tsx'] } })
  add('other folder', AUTOMATION_EVENT_WORKSPACE_FILES_CHANGED, { workspaceRoot: '/other' })
  add('other files', AUTOMATION_EVENT_WORKSPACE_FILES_CHANGED, { eventFilters: { extensions: '.md' } })
  add('over', AUTOMATION_EVENT_WORKSPACE_FILES_CHANGED, { endsAt: '2026-03-01T00:00:00Z' })
  add('paused', AUTOMATION_EVENT_WORKSPACE_FILES_CHANGED, { enabled: false })

  // One shared extension is enough: `.ts` is in both lists, while `.css` is ignored.
  const event = { eventId: 'e1', attributes: { extensions: ['.css', '.ts'] } }
  const { matchedSpecs, queuedRuns, event: logged } = tellFiles(event)
  expect(matchedSpecs.map(({ externalId }) => externalId)).toEqual([fits])
  expect(queuedRuns).toMatchObject([{ triggerKind: 'event', triggerEventId: 'e1', status: 'queued' }])
  expect(logged).toMatchObject({ processingStatus: 'queued', matchedSpecCount: 1, queuedRunCount: 1 })
  expect(tellFiles(event)).toMatchObject({ duplicate: true, queuedRuns: [] })
  expect(store.listRuns()).toHaveLength(1)

  // No automation is meant for this folder, which is logged as unmatched; suppressed is kept for
  // events that match but queue nothing.
  expect(tellFiles({ workspaceRoot: '/third' }).event.processingStatus).toBe('unmatched')
  expect(() => tellFiles({ eventType: 'file.changed' })).toThrow('Unknown automation event type')
  expect(() => add('never', 'file.changed')).toThrow('Unknown automation event type')
  expect(() => book.updateSchedule(fits, { eventType: 'file.changed' })).toThrow('Unknown automation event type')
})

test('further events wait with the first one, or start nothing for a while', () => {
  const { add, beginRun, clock, tellFiles } = openBook()
  // Cooldown is checked before a waiting run is looked for, so one of 5 seconds or more would
  // suppress the second event instead of merging it.
  add('waits', AUTOMATION_EVENT_WORKSPACE_FILES_CHANGED, { debounceSeconds: 10, cooldownSeconds: 0 })
  const [first] = tellFiles().queuedRuns
  clock.now += 5000
  // The wait starts again from the newer arrival: 08:00:05 plus 10 seconds gives 08:00:15, on the
  // same run.
  expect(tellFiles({ eventId: 'later' }).queuedRuns).toMatchObject([
    { runId: first?.runId, triggerEventId: 'later', scheduledFor: '2026-03-02T08:00:15.000Z' },
  ])
  clock.now += 10_000
  expect(beginRun()?.runId).toBe(first?.runId)

  const rests = openBook()
  rests.add('rests', AUTOMATION_EVENT_WORKSPACE_FILES_CHANGED, { cooldownSeconds: 60 })
  rests.add('once', AUTOMATION_EVENT_WORKSPACE_FILES_CHANGED, { dedupeWindowSeconds: 30 })
  expect(rests.tellFiles().queuedRuns).toHaveLength(2)
  expect(rests.tellFiles().event).toMatchObject({ processingStatus: 'suppressed', suppressedCount: 2 })
  // After 31 seconds the 30-second window has passed but the 60-second cooldown has not. The
  // suppressed event in between set off no run, so it extended neither.
  rests.clock.now += 31_000
  expect(rests.tellFiles().suppressions).toMatchObject([{ reason: 'cooling down' }])
})

test('nothing that a run causes starts its automation, not even by way of another one', () => {
  const { add, beginRun, book, clock, store, tellFiles } = openBook()
  const mend = add('mend', AUTOMATION_EVENT_WORKSPACE_FILES_CHANGED)
  const review = add('review', AUTOMATION_EVENT_RUN_FINISHED)
  // The run is completed before its end is told, and the run id in the payload lets the ingress
  // add the causes of that run to the event.
  const endRun = (scheduleId: string, runId = '') => {
    store.completeRun(runId, { status: 'done' })
    return book.ingestEvent({
      eventId: `end of ${runId}`,
      eventType: AUTOMATION_EVENT_RUN_FINISHED,
      source: 'automation',
      attributes: { [AUTOMATION_EVENT_ORIGIN_ATTRIBUTE]: scheduleId },
      payload: { scheduleId, runId },
    })
  }
  // Asks for a single instant, both ends included. A run counts from the millisecond it starts,
  // hence the empty answer one millisecond earlier.
  const listCauses = (time = clock.now) => {
    const iso = new Date(time).toISOString()
    return store.listCausesBetween(iso, iso)
  }

  tellFiles()
  const mending = beginRun()
  expect(listCauses()).toEqual([mend])
  expect(listCauses(clock.now - 1)).toEqual([])
  const own = { attributes: { [AUTOMATION_EVENT_CAUSES_ATTRIBUTE]: listCauses() } }
  expect(tellFiles(own)).toMatchObject({ queuedRuns: [], suppressions: [{ reason: 'caused by the automation' }] })

  // The end of the first starts the second, whose changes start neither.
  expect(endRun(mend, mending?.runId).queuedRuns).toHaveLength(1)
  // Moves past the end of the first run, which would otherwise still count by itself at that
  // instant. What follows then shows that `mend` is inherited through the event that triggered
  // `review`.
  clock.now += 1000
  const reviewing = beginRun()
  expect(listCauses().toSorted()).toEqual([mend, review].toSorted())
  expect(tellFiles({ attributes: { [AUTOMATION_EVENT_CAUSES_ATTRIBUTE]: listCauses() } }).queuedRuns).toEqual([])
  expect(endRun(review, reviewing?.runId).queuedRuns).toEqual([])

  // Both runs have ended before this instant, so a change now has no causes and may start `mend`
  // again.
  clock.now += 1000
  expect(listCauses()).toEqual([])
  expect(tellFiles().queuedRuns).toHaveLength(1)
})

test('a run that waits for further events goes back to what has led to any of them', () => {
  const { add, beginRun, clock, store, tellFiles } = openBook()
  const first = add('first', AUTOMATION_EVENT_RUN_FINISHED)
  const second = add('second', AUTOMATION_EVENT_WORKSPACE_FILES_CHANGED, { debounceSeconds: 10 })
  tellFiles({ attributes: { [AUTOMATION_EVENT_CAUSES_ATTRIBUTE]: [first] } })
  // By a person.
  tellFiles()
  // The second merge matters: by now the trigger event names no causes, so `first` survives only
  // in what the run itself has stored.
  tellFiles()
  clock.now += 10_000
  expect(store.listCausesOfRun(beginRun()!.runId).toSorted()).toEqual([first, second].toSorted())
  const iso = new Date(clock.now).toISOString()
  expect(store.listCausesBetween(iso, iso)).toContain(first)
})
