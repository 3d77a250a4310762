/*
 * Checks `SessionStore` against a real `sessions.json` in a temporary directory made anew for each
 * test. Two stores opened on the same directory play two processes, and one test starts real ones
 * to make them compete for the file. The second group writes old, foreign or damaged files by hand
 * before opening a store, then compares what the store answers with what lies on the disk.
 */
import { execFile } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { EventEnvelope } from '@loomdesk/ipc'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import type { Logger } from '../platform/index.ts'
import { newRecord } from './newRecord.fixture.ts'
import { SessionStore } from './sessionStore.ts'

let dataDir: string
let file: string
beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'session-store-'))
  file = join(dataDir, 'sessions.json')
  // The logger below writes into this one array, so it is emptied and not replaced.
  errors.length = 0
})
afterEach(() => rmSync(dataDir, { recursive: true }))

/**
 * Every store gets the same fixed clock, which is where an `updatedAt` of 5,000 comes from.
 */
function openStore(events: EventEnvelope<'session-state'>[] = []): SessionStore {
  return new SessionStore({ dataDir, broadcast: (event) => events.push(event), now: () => 5_000, log })
}

const errors: string[] = []
const log: Logger = {
  debug() {},
  info() {},
  warn() {},
  error: (_, message) => errors.push(message),
  isLevelEnabled: () => true,
}

/**
 * Goes past the store, so it shows what is really on the disk.
 */
const readFile = () => JSON.parse(readFileSync(file, 'utf8'))
const titles = (store: SessionStore) => store.list(true).map(({ id, title }) => `${id}: ${title}`)

describe('Two processes on one data directory', () => {
  test('see what the other has made, changed and removed, and say so to their interfaces', () => {
    const events: EventEnvelope<'session-state'>[] = []
    const [ours, theirs] = [openStore(events), openStore()]
    theirs.add(newRecord('a'))
    theirs.add(newRecord('b'))
    theirs.add(newRecord('c'))
    expect(titles(ours)).toEqual(['a: a', 'b: b', 'c: c'])

    theirs.update('c', () => ({ state: 'running' }))
    theirs.remove('a')
    // Drops the events of the three additions, which `ours` announced when it listed the sessions.
    events.length = 0
    // This call takes in both changes at once and so causes the events checked next. `b` has not
    // changed and gets none.
    expect(ours.get('a')).toBeNull()
    expect(events.map(({ sessionId, payload }) => [sessionId, payload.previous, payload.state])).toEqual([
      ['c', 'idle', 'running'],
      ['a', 'idle', 'closed'],
    ])
    // Three additions, one update and one removal. Reading does not raise the revision.
    expect(readFile().revision).toBe(5)
  })

  test('keep a title given here and a turn run there, whoever writes first', () => {
    const [ours, theirs] = [openStore(), openStore()]
    ours.add(newRecord('a'))
    theirs.refreshSessionsFromDisk()

    theirs.update('a', () => ({ state: 'running', updatedAt: 2 }))
    // `ours` still holds the record from before the turn. That is no conflict, because the other
    // process changed only `state` and `updatedAt`: the first is not set here, and the second is
    // not compared.
    ours.set('a', { title: 'New title', updatedAt: 3 })
    theirs.update('a', ({ spentUsd }) => ({ state: 'completed', spentUsd: spentUsd + 1 }))
    // The sum starts from the newest record, which already has the 1 from the other process, and
    // so reaches 2.
    ours.update('a', ({ spentUsd }) => ({ spentUsd: spentUsd + 1 }))

    expect(openStore().get('a')).toMatchObject({ title: 'New title', state: 'completed', spentUsd: 2 })
  })

  test('lose no change when they write at the same time', async () => {
    openStore().add(newRecord('a'))
    // With `-e` there is no script path in `process.argv`, so the arguments begin at index 1. Both
    // calls alter the record in each turn, as the revision grows only when something has changed.
    const change = `
      const [modulePath, dataDir] = process.argv.slice(1)
      const { SessionStore } = await import(modulePath)
      const store = new SessionStore({ dataDir, broadcast() {}, now: () => 1, log: console })
      for (let turn = 0; turn < 25; turn++) {
        store.update('a', ({ spentUsd }) => ({ spentUsd: spentUsd + 1 }))
        store.setSessionMetadata('a', { [process.pid]: turn })
      }`
    const args = ['--input-type=module', '-e', change, join(import.meta.dirname, 'sessionStore.ts'), dataDir]
    await Promise.all([1, 2, 3].map(() => promisify(execFile)(process.execPath, args)))

    const { revision, sessions } = readFile()
    // One for the addition, then two writes in each of 25 turns in three processes: 151. A lost
    // write would show here or in the sum of 75.
    expect(revision).toBe(1 + 3 * 25 * 2)
    expect(sessions[0].spentUsd).toBe(3 * 25)
    // One key for each process id, holding its last turn.
    expect(Object.values(sessions[0].metadata)).toEqual([24, 24, 24])
  })

  test('do not overwrite a title that the person has not seen', () => {
    const [ours, theirs] = [openStore(), openStore()]
    ours.add(newRecord('a'))
    ours.add(newRecord('b'))
    theirs.refreshSessionsFromDisk()
    ours.set('a', { title: 'First' })

    // `theirs` saw the title `a`, the disk says `First` and the wish is `Second`: three different
    // values make a conflict.
    expect(() => theirs.set('a', { title: 'Second' })).toThrow('another LoomDesk process changed: a.')
    // The refused call has nevertheless taken in the newer record, so the same edit succeeds when
    // it is repeated below.
    expect(theirs.requireRecord('a').title).toBe('First')
    theirs.set('b', { title: 'Unrelated' })
    theirs.set('a', { title: 'Second' })
    expect(titles(ours)).toEqual(['a: Second', 'b: Unrelated'])
  })
})

describe('The sessions file', () => {
  test('keeps what a later version has put into a record', () => {
    // `flowboard` is unknown to the store and must survive, with characters of several bytes in
    // it, while `engineStarted` is dropped on writing.
    writeSessions([{ ...newRecord('a'), flowboard: { nodes: ['é', '🙂'] }, engineStarted: true }])
    openStore().setSessionMetadata('a', { createdBy: 'test' })

    const [record] = readFile().sessions
    expect(record).toMatchObject({
      flowboard: { nodes: ['é', '🙂'] },
      metadata: { createdBy: 'test' },
      updatedAt: 5_000,
    })
    expect(record).not.toHaveProperty('engineStarted')
  })

  test('of an older build is brought to today’s form', () => {
    const { archived: _, mode: __, ...legacy } = newRecord('a')
    writeFileSync(file, JSON.stringify({ version: 1, sessions: [{ ...legacy, permissionMode: 'bypass' }] }))
    expect(openStore().get('a')).toMatchObject({ archived: false, mode: 'yolo' })
    // The file had no revision. That it has one now shows that opening alone has rewritten it.
    expect(readFile()).toMatchObject({ version: 1, revision: 1 })
  })

  test('of an older build keeps goal and limits of a plan, which waits for the person', () => {
    // `maxTokens` is no number and gets lost; the other limits stay. `auto` becomes `semi`, and a
    // plan that already stands in the metadata, as in `b`, wins over this one.
    const planAuto = { mode: 'auto', maxCycles: 5, maxTokens: 'many', cycle: 2, goal: { condition: 'It is released.' } }
    writeSessions([
      { ...newRecord('a'), planAuto },
      { ...newRecord('b'), planAuto, metadata: { planAuto: { mode: 'off' } } },
    ])
    const store = openStore()
    const { maxTokens: _, ...sound } = planAuto
    expect(store.requireRecord('a').metadata).toEqual({ planAuto: { ...sound, mode: 'semi' } })
    expect(store.requireRecord('b').metadata).toEqual({ planAuto: { mode: 'off' } })
  })

  test.each([
    ['cut in the middle', '{"version":1,"revision":3,"sessions":[\n{"id":"a"'],
    ['null', 'null'],
    ['of another shape', '{"version":1,"records":[]}'],
    ['a list', '[]'],
  ])('that is %s is kept aside, and the application starts without sessions', (_, text) => {
    writeFileSync(file, text)
    const store = openStore()
    expect(store.list()).toEqual([])
    store.add(newRecord('b'))
    expect(readFileSync(`${file}.corrupt-0`, 'utf8')).toBe(text)
    // Logged once, although the store goes on to list and to write afterwards.
    expect(errors).toEqual(['The sessions file is damaged and was kept aside'])
    expect(readdirSync(dataDir).toSorted()).toEqual(['sessions.json', 'sessions.json.corrupt-0'])
  })

  test('that is damaged takes no conversation with it', () => {
    const store = openStore()
    for (const id of ['whole', 'lost', 'deleted']) store.add(newRecord(id, { title: 'Chosen' }))
    for (const id of ['lost', 'deleted']) {
      mkdirSync(join(dataDir, 'sessions', id), { recursive: true })
      const place = { cwd: '/project', workspace_root: '/project' }
      const manifest = { session_id: id, interactive: true, ...place, metadata: { title: 'First words' } }
      writeFileSync(join(dataDir, 'sessions', id, `${id}.json`), JSON.stringify(manifest))
    }
    mkdirSync(join(dataDir, 'session-deletions'))
    // A journal of this name marks the deletion as begun, so the session must not come back
    // although its manifest is there.
    writeFileSync(join(dataDir, 'session-deletions', 'deleted.json'), '{}')
    const text = readFileSync(file, 'utf8')
    // `whole` stands before the cut and keeps its chosen title. `lost` can only be restored from
    // its manifest and falls back to the title there.
    writeFileSync(file, text.slice(0, text.indexOf('"lost"')))
    expect(titles(openStore()).toSorted()).toEqual(['lost: First words', 'whole: Chosen'])
    // The damaged file was moved aside, so a second start finds both sessions only if the first
    // has written them back.
    expect(titles(openStore())).toHaveLength(2)
  })

  test.each(['2', '"2"', '0'])('of version %s is left alone', (version) => {
    writeFileSync(file, `{"version":${version},"anything":true}`)
    expect(openStore).toThrow(`version ${version} is not supported`)
    // Unlike a damaged file, one of another version is not even renamed.
    expect(readdirSync(dataDir)).toEqual(['sessions.json'])
  })

  test('that cannot be read stops the start, so that nothing overwrites it', () => {
    // A directory in its place makes reading fail with something other than a missing file.
    // Starting empty would let the next change replace what could not be read.
    mkdirSync(file)
    expect(openStore).toThrow('EISDIR')
  })

  test('that is lost while the application runs is written again with all sessions', () => {
    const store = openStore()
    store.add(newRecord('a'))
    rmSync(file)
    expect(titles(store)).toEqual(['a: a'])
    expect(existsSync(file)).toBe(false)
    // Memory still knows `a`, but this question is for the disk alone, and a missing file is no
    // answer.
    expect(() => store.sessionExistsDurably('a')).toThrow('without sessions.json')
    store.add(newRecord('b'))
    expect(titles(openStore())).toEqual(['a: a', 'b: b'])
  })

  test('that cannot be written leaves the session as it was', () => {
    const store = openStore()
    store.add(newRecord('a'))
    const cyclic: Record<string, unknown> = {}
    cyclic.self = cyclic
    // The record cannot be turned into text, which fails before anything is written. The title
    // from the same call must not remain in memory either.
    expect(() => store.set('a', { title: 'New', metadata: cyclic })).toThrow('circular')
    expect(store.get('a')?.title).toBe('a')
  })
})

/**
 * Writes the current form of the file without the store, so that records can hold fields it would
 * not write itself.
 */
function writeSessions(sessions: unknown[]): void {
  writeFileSync(file, JSON.stringify({ version: 1, revision: 1, sessions }))
}
