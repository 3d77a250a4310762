/*
 * Checks the turn log against real files in a temporary data folder that is made and removed for
 * each test. Turns go in through `appendTurn` or as a file written by hand, and come back through
 * `readTurns` and `sessionDuration`.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { appendTurn, deleteTurns, readTurns, sessionDuration, sweepOrphanTurns } from './index.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'turns-'))
  vi.stubEnv('LOOMDESK_DATA_DIR', folder)
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

const counts = { startedAt: 0, endedAt: 0, tokensIn: 1, tokensOut: 1, provider: 'anthropic', model: 'm' }
/**
 * `messageCount` is the place in the transcript, by which later stamps replace earlier ones.
 */
const stamp = (messageCount: number, durationMs = 0) => ({ ...counts, messageCount, durationMs })

test('a turn that is taken back goes with all that came after it', async () => {
  expect(sessionDuration('s')).toEqual({ durationMs: 0, truncated: false })
  // The second stamp at 4 removes the first one at 4 and the one at 6. The stamps at 2 and 4 are
  // left, with 3000 + 5000 = 8000 ms.
  for (const [place, durationMs] of [
    [2, 3000],
    [4, 1],
    [6, 1],
    [4, 5000],
  ] as const) {
    await appendTurn('s', stamp(place, durationMs))
  }
  expect(readTurns('s').map(({ messageCount }) => messageCount)).toEqual([2, 4])
  expect(sessionDuration('s')).toEqual({ durationMs: 8000, truncated: false })
})

test('a very long session forgets its first turns, and says so', async () => {
  mkdirSync(join(folder, 'turns'))
  // Places 0 to 999 fill the log. The stamp at 1000 makes 1001, so place 0 is cut.
  const turns = Array.from({ length: 1000 }, (_, place) => stamp(place, 1))
  writeFileSync(join(folder, 'turns', 's.json'), JSON.stringify({ turns }))
  await appendTurn('s', stamp(1000, 1))
  expect(readTurns('s')).toHaveLength(1000)
  expect(readTurns('s')[0]).toMatchObject({ messageCount: 1 })
  expect(sessionDuration('s')).toEqual({ durationMs: 1000, truncated: true })
})

test.each([
  ['{ "turns": [', 'Turn log for session "s" is not valid JSON'],
  ['{ "turns": 5 }', 'Turn log for session "s" has an unexpected shape'],
])('a damaged log is kept aside and reported: %s', async (content, message) => {
  mkdirSync(join(folder, 'turns'))
  writeFileSync(join(folder, 'turns', 's.json'), content)
  await expect(appendTurn('s', stamp(2))).rejects.toThrow(message)
  // The failed call has moved the damaged file aside, so the same stamp now begins a new log.
  await appendTurn('s', stamp(2))
  expect(readTurns('s')).toHaveLength(1)
  expect(readdirSync(join(folder, 'turns')).toSorted()).toEqual(['s.json', 's.json.corrupt-0'])
})

test('only logs of deleted sessions are swept, and none when no session is named', async () => {
  expect(sweepOrphanTurns(['a'])).toBe(0)
  for (const id of ['a', 'b', 'c']) await appendTurn(id, stamp(2))
  deleteTurns('c')
  // Deleting a log that is already gone must not fail.
  deleteTurns('c')
  expect(sweepOrphanTurns([])).toBe(0)
  // Only `b` is counted, because `c` was deleted before.
  expect(sweepOrphanTurns(['a'])).toBe(1)
  expect([readTurns('a'), readTurns('b')].map(({ length }) => length)).toEqual([1, 0])
})

test.each(['', 'a/b', String.raw`a\b`, '..'])('the session id "%s" reaches no file', (id) => {
  expect(() => deleteTurns(id)).toThrow('turnLogStore')
})
