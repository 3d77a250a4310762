/*
 * Runs the turn log against real files in a `turns` folder, which each test fills through the
 * log's own methods or by writing JSON straight to disk. The setup builds a new log before each
 * test, so nothing a test sees comes from an earlier instance. Between them, the tests pin down
 * which stamps an append drops, how sums admit to gaps, and what is left on disk after damage,
 * deletion and sweeping.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { TurnLog } from './turnLog.ts'

let folder: string
let log: TurnLog
beforeEach(() => {
  const base = openTestBase()
  folder = join(base.dataDir, 'turns')
  log = new TurnLog(base)
})

const counts = { startedAt: 0, endedAt: 0, tokensIn: 1, tokensOut: 1, provider: 'anthropic', model: 'm' }
const stamp = (messageCount: number, durationMs = 0) => ({ ...counts, messageCount, durationMs })

test('a turn that is taken back goes with all that came after it', async () => {
  expect(log.sessionsDuration(['s'])).toEqual({ durationMs: 0, truncated: false })
  // The last append, at 4, drops the earlier stamps at 4 and 6, which leaves 2 and the new 4.
  // Their time is 3000 + 5000 = 8000, and the 500 of the other session makes 8500.
  for (const [place, durationMs] of [
    [2, 3000],
    [4, 1],
    [6, 1],
    [4, 5000],
  ] as const) {
    await log.append('s', stamp(place, durationMs))
  }
  expect(log.read('s').map(({ messageCount }) => messageCount)).toEqual([2, 4])
  await log.append('other', stamp(2, 500))
  expect(log.sessionsDuration(['s', 'other'])).toEqual({ durationMs: 8500, truncated: false })
})

test('a very long session forgets its first turns, and says so', async () => {
  mkdirSync(folder)
  // These stamps sit at 0 to 999. Appending 1000 makes 1001 of them, so the one at 0 falls out and
  // the first left is at 1.
  const turns = Array.from({ length: 1000 }, (_, place) => stamp(place, 1))
  writeFileSync(join(folder, 's.json'), JSON.stringify({ turns }))
  await log.append('s', stamp(1000, 1))
  expect(log.read('s')).toHaveLength(1000)
  expect(log.read('s')[0]).toMatchObject({ messageCount: 1 })
  expect(log.sessionsDuration(['s'])).toEqual({ durationMs: 1000, truncated: true })
})

test.each([
  ['{ "turns": [', 'Turn log for session "s" is not valid JSON'],
  ['{ "turns": 5 }', 'Turn log for session "s" has an unexpected shape'],
])('a damaged log is kept aside and reported: %s', async (content, message) => {
  mkdirSync(folder)
  writeFileSync(join(folder, 'other.json'), content)
  // Summing swallows the error and only reports the gap, whereas the append below rejects once and
  // then finds a new log.
  expect(log.sessionsDuration(['other'])).toEqual({ durationMs: 0, truncated: true })
  writeFileSync(join(folder, 's.json'), content)
  await expect(log.append('s', stamp(2))).rejects.toThrow(message)
  await log.append('s', stamp(2))
  expect(log.read('s')).toHaveLength(1)
  expect(readdirSync(folder).toSorted()).toEqual(['other.json.corrupt-0', 's.json', 's.json.corrupt-0'])
})

test('only logs of deleted sessions are swept, and none when no session is named', async () => {
  expect(log.sweepOrphans(['a'])).toBe(0)
  for (const id of ['a', 'b', 'c']) await log.append(id, stamp(2))
  log.delete('c')
  // Deleting twice shows that an absent file is no error. It also leaves only `b` to be swept
  // below, hence the answer 1.
  log.delete('c')
  expect(log.sweepOrphans([])).toBe(0)
  expect(log.sweepOrphans(['a'])).toBe(1)
  expect([log.read('a'), log.read('b')].map(({ length }) => length)).toEqual([1, 0])
})

test.each(['', 'a/b', String.raw`a\b`, '..'])('the session id "%s" reaches no file', (id) => {
  expect(() => log.delete(id)).toThrow('turnLogStore')
})
