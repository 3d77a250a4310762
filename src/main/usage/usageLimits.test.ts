/*
 * Checks which entry of `usage-limits.json` answers for an account, which windows count as over,
 * and what happens to the file when it is damaged, cannot be written or is shared. Each test
 * writes the file first and then opens a real `UsageLimits` on it, so reading, merging and saving
 * run as they do in the application. Time is passed in as `NOW`, which keeps the expiry cases
 * independent of the clock.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { LimitEntry } from '@loomdesk/ipc/areas/usage'
import { expect, test } from 'vitest'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { UsageLimits } from './usageLimits.ts'

const NOW = Date.parse('2026-08-28T12:00:00Z')
const LATER = '2026-08-28T13:00:00Z'

function open(content: string) {
  const base = openTestBase()
  writeFileSync(join(base.dataDir, 'usage-limits.json'), content)
  return { ...base, limits: new UsageLimits(base) }
}

/**
 * `source` is spread last and can replace any default, even the windows. Passing undefined for
 * `resetsAt` still gives `LATER`, one hour after `NOW`.
 */
const entry = (source: Partial<LimitEntry>, usedPercent: number, resetsAt: string | undefined = LATER): LimitEntry => ({
  scope: 'engine',
  provider: 'groq',
  capturedAt: '2026-08-28T11:00:00Z',
  windows: [{ id: 'requests', unit: 'requests', usedPercent, resetsAt }],
  ...source,
})
const balance = { amount: 15.95, currency: 'USD' }

// The expiry rows probe the edges of one comparison: a reset exactly at `NOW` leaves 0 ms, which
// is not more than 0, and "soon" parses to NaN, which fails every comparison.
test.each<[string, LimitEntry[], unknown]>([
  [
    'what the account itself says counts first',
    [entry({ account: 'mine' }, 90), entry({ scope: 'account', provider: 'mine' }, 12)],
    expect.objectContaining({ scope: 'account' }),
  ],
  ['another account of the service is nobody to ask', [entry({ account: 'other' }, 92)], undefined],
  [
    'an entry without an account counts for its service',
    [entry({ account: 'other' }, 92), entry({}, 30)],
    entry({}, 30),
  ],
  ['another service has nothing to say', [entry({ provider: 'anthropic' }, 92)], undefined],
  ['a window that has been reset is gone', [entry({ account: 'mine' }, 92, '2026-08-28T12:00:00Z')], undefined],
  ['one that says nonsense, too', [entry({ account: 'mine' }, 92, 'soon')], undefined],
  ['and one that would never end', [entry({ account: 'mine' }, 92, '+058971-11-27T00:00:00.000Z')], undefined],
  [
    'a balance stays without any window',
    [entry({ scope: 'account', provider: 'mine', windows: [], balance }, 0)],
    expect.objectContaining({ balance }),
  ],
])('%s', (_, entries, expected) => {
  // The keys in the file are just "0", "1" and so on. That works because the store builds its own
  // keys from scope, provider and account.
  const { limits } = open(JSON.stringify({ version: 2, providers: Object.fromEntries(entries.entries()) }))
  expect(limits.limitsFor({ id: 'mine', serviceId: 'groq' }, NOW)).toEqual(expected)
})

test('an account whose service is not known any more shows nobody else’s limits', () => {
  const { limits } = open(
    JSON.stringify({ version: 2, providers: { a: entry({}, 30), b: entry({ account: 'mine' }, 40) } }),
  )
  // Even the entry that names this account is left out, since engine entries are looked up by
  // service.
  expect(limits.limitsFor({ id: 'mine', serviceId: undefined }, NOW)).toBeUndefined()
})

test('a damaged file is set aside, and one that cannot be written fails nobody', () => {
  const { limits, dataDir, logged } = open('{"version":2,"providers":{"a":{"scope":"mars"}}}')
  limits.publishAccountLimits({ provider: 'mine', capturedAt: LATER, windows: [], balance })
  expect(limits.limitsFor({ id: 'mine', serviceId: 'groq' }, NOW)).toMatchObject({ balance })
  expect(readdirSync(dataDir)).toContain('usage-limits.json.corrupt-0')
  // A folder under the file's name makes the save fail. This needs the damaged file to have been
  // moved away, which the read above has caused.
  mkdirSync(join(dataDir, 'usage-limits.json'))
  limits.dispose()
  expect(logged.map(({ message }) => message)).toEqual([
    'usage-limits.json has an unexpected shape; preserved file and starting fresh',
    'failed to persist usage-limits.json',
  ])
})

test('two processes keep what each has heard of', () => {
  const { limits, dataDir, log } = open('{"version":2,"providers":{}}')
  const other = new UsageLimits({ dataDir, log })
  const heard = { capturedAt: LATER, windows: [], balance }
  const read = (id: string) => limits.limitsFor({ id, serviceId: undefined }, NOW)
  expect(read('theirs')).toBeUndefined()
  limits.publishAccountLimits({ ...heard, provider: 'mine' })
  other.publishAccountLimits({ ...heard, provider: 'theirs' })
  // Each save merges into what the file holds at that moment, so the second one keeps "theirs".
  // Saving also empties what a store has heard, so both answers below come from the file.
  other.dispose()
  limits.dispose()
  expect([read('mine'), read('theirs')]).toMatchObject([{ balance }, { balance }])
})
