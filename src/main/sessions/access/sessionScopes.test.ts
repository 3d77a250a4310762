/*
 * Checks that session locks are taken once and in ascending order and are given back, by listing
 * the lock files that exist during an operation and after it. Each test gets a fresh temporary
 * folder and a refresh counter set to zero, so nothing carries over. The order of operations is
 * read from a list of events.
 */
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { SessionScopes } from './sessionScopes.ts'

let dataDir: string
let scopes: SessionScopes
let refreshes = 0
beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'session-scopes-'))
  refreshes = 0
  scopes = new SessionScopes({ dataDir, refreshSessionsFromDisk: () => refreshes++ })
})
afterEach(() => rmSync(dataDir, { recursive: true }))

const locks = () => readdirSync(join(dataDir, 'session-scopes')).toSorted()

test('Several sessions are locked once each, also by what the operation calls', async () => {
  // The repeated "b" is dropped and the rest sorted, so "a" is locked before "b", with one refresh
  // for each. The inner call finds "a" held and adds neither a lock nor a refresh.
  const answer = await scopes.withSessionScopeTransactions(['b', 'a', 'b'], () =>
    scopes.withSessionScopeTransaction('a', locks),
  )
  expect(answer).toEqual(['a.lock', 'b.lock'])
  expect(refreshes).toBe(2)
  expect(locks()).toEqual([])
})

test('Locks out of order fail at once instead of waiting for ever', async () => {
  await scopes.withSessionScopeTransaction('m', async () => {
    expect(await scopes.withSessionScopeTransaction('z', locks)).toEqual(['m.lock', 'z.lock'])
    // Since "m" is held, only "a" is pending, and it sorts before "m".
    await expect(scopes.withSessionScopeTransactions(['a', 'm'], locks)).rejects.toThrow(
      'Cannot acquire session locks out of order (m before a).',
    )
  })
})

test('Operations on one session follow one another, and work left behind holds nothing', async () => {
  const events: string[] = []
  const released = Promise.withResolvers<void>()
  let leftBehind: Promise<void> | undefined
  const first = scopes.withSessionScopeTransaction('a', async () => {
    events.push('first')
    // This continuation inherits the context of the first operation, whose scope is no longer
    // marked as held when it runs, so it has to wait for the lock like anybody else.
    leftBehind = released.promise.then(() => scopes.withSessionScopeTransaction('a', () => void events.push('late')))
    await Promise.resolve()
    events.push('first ends')
    throw new Error('failed')
  })
  const second = scopes.withSessionScopeTransaction('a', async () => {
    released.resolve()
    // Time enough for work that believes it has the lock.
    for (let turn = 0; turn < 10; turn++) await Promise.resolve()
    events.push('second ends')
  })
  await expect(first).rejects.toThrow('failed')
  await second
  await leftBehind
  expect(events).toEqual(['first', 'first ends', 'second ends', 'late'])
  expect(locks()).toEqual([])
})
