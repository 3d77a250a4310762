/*
 * Tests the metrics store on real files in a test directory, with a clock that the tests move by
 * hand. They follow turns from recording to totals, months and CSV, and check what happens to
 * files that are old, damaged, newer or unreadable. Several tests record twice on purpose, because
 * the first turn may rewrite the whole file while the next one changes a single line.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { metricsRetentionDays } from '@loomdesk/ipc/areas/metrics'
import { expect, test } from 'vitest'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { MetricsStore } from './metricsStore.ts'
import { openUsage } from './openUsage.ts'

/**
 * Midnight in UTC, so one millisecond less already belongs to 27 August.
 */
const AUGUST = Date.parse('2026-08-28T00:00:00Z')

/**
 * Content given as a string is written as it stands, which allows broken JSON; other content is
 * serialised. Without content there is no file at first. Passing undefined as settings keeps the
 * default, in which metrics are on.
 */
function open(settings: object = { 'metrics.enabled': true }, content?: unknown) {
  let now = AUGUST
  const base = openTestBase({ settings, now: () => now })
  const path = join(base.dataDir, 'metrics.json')
  if (content !== undefined) writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content))
  const store = new MetricsStore(base)
  return {
    ...base,
    path,
    store,
    record: (use: object) =>
      store.recordTurn({ provider: 'anthropic', model: 'sonnet', tokensIn: 10, tokensOut: 5, ...use }),
    goTo: (time: number) => void (now = time),
    async readCsv() {
      const { filename, contentBase64 } = await store.exportMetricsCsv()
      return { filename, lines: Buffer.from(contentBase64, 'base64').toString().split('\n') }
    },
  }
}

test('turns add up by day, service, model and account, also when many end at once', async () => {
  const { store, record, goTo } = open()
  goTo(AUGUST - 1)
  // The cost of 9 must not show up anywhere: the bucket has no cost, `costApplies` is false, and
  // the total is 0.5 + 1 + 0.75 = 2.25.
  await record({ provider: 'claude-code', costUsd: 9 })
  goTo(AUGUST)
  await record({ account: 'a', tokensIn: 100, cacheReadTokens: 10, cacheWriteTokens: 5, costUsd: 0.5 })
  await record({ account: 'b' })
  await record({ account: 'a', model: 'opus', costUsd: 1 })
  await record({ account: 'a', tokensIn: 200, cacheReadTokens: 20, costUsd: 0.75 })
  // A turn without tokens leaves no bucket and is not counted among the 15 turns.
  await record({ tokensIn: 0, tokensOut: 0 })
  // These ten change the same bucket at once. With the one recorded before they must make 11, so
  // no write may overwrite another's.
  await Promise.all(Array.from({ length: 10 }, () => record({ account: 'b' })))

  const { buckets, ...totals } = await store.readMetrics()
  expect(buckets.map(({ date, model, account, turns, costUsd }) => [date, model, account, turns, costUsd])).toEqual([
    ['2026-08-27', 'sonnet', undefined, 1, undefined],
    ['2026-08-28', 'opus', 'a', 1, 1],
    ['2026-08-28', 'sonnet', 'a', 2, 1.25],
    ['2026-08-28', 'sonnet', 'b', 11, undefined],
  ])
  expect(buckets[2]).toMatchObject({ tokensIn: 300, tokensOut: 10, cacheReadTokens: 30, cacheWriteTokens: 5 })
  expect(buckets.map(({ costApplies }) => costApplies)).toEqual([false, true, true, true])
  expect(totals).toMatchObject({ enabled: true, totalTokensIn: 430, totalTurns: 15, totalCostUsd: 2.25 })
})

test('nothing is recorded unless the person has chosen it, nor where the organisation keeps nothing', async () => {
  const managed = { managedPolicy: true, fields: { 'organization.dataHandling': { mode: 'zdr', retentionDays: 0 } } }
  const handling = { auditEnabled: false, deleteOnRevoke: true, allowPromptStorage: false }
  Object.assign(managed.fields['organization.dataHandling'], handling)
  // First metrics are not switched on; then they are, but the policy of the organisation keeps
  // data for 0 days. In both cases recording succeeds quietly instead of failing.
  for (const settings of [{}, { 'metrics.enabled': true, settingsSync: { base: managed } }]) {
    const { record, store } = open(settings)
    await record({})
    expect(await store.readMetrics()).toMatchObject({ enabled: false, buckets: [] })
  }
})

test('a history of the first format goes on, and its days count among the others', async () => {
  const days = {
    '2026-08-01': { date: '2026-08-01', tokensIn: 1000, tokensOut: 400, turns: 3 },
    '2026-08-02': { date: '2026-08-02', tokensIn: 500, tokensOut: 200, turns: 1 },
  }
  const { store, record } = open(undefined, { days })
  expect(await store.readMetrics()).toMatchObject({ totalTokensIn: 1500, totalTurns: 4, totalCostUsd: undefined })
  // The first turn finds no lines to change and rewrites the old history in the current layout.
  // The second is then added to the line of the first, hence 2 turns in one bucket.
  await record({})
  await record({})
  const { buckets } = await store.readMetrics()
  expect(buckets.map(({ provider, turns }) => [provider, turns])).toEqual([
    ['unknown', 3],
    ['unknown', 1],
    ['anthropic', 2],
  ])
})

test('a damaged file is kept beside the new one', async () => {
  const damaged = '{ truncated garbage'
  const { store, record, logged, path } = open(undefined, damaged)
  await record({})
  expect(readFileSync(`${path}.corrupt-0`, 'utf8')).toBe(damaged)
  // One warning only: the turn replaced the damaged file, so the later read finds a sound one.
  expect(logged.map((line) => line.message)).toEqual([
    'metrics.json unreadable; preserved corrupt file and starting fresh',
  ])
  expect(await store.readMetrics()).toMatchObject({ totalTurns: 1 })
})

test('what cannot be read does not pass for an empty history, and keeps nobody from work', async () => {
  const newer = '{"version":3,"buckets":{}}'
  const { path, store, dataDir, record, ...base } = open(undefined, newer)
  const reason = `${path} was written by a newer LoomDesk`
  await expect(store.readMetrics()).rejects.toThrow(reason)
  await expect(store.readMonth('2026-08')).rejects.toThrow(reason)
  await expect(record({})).rejects.toThrow(reason)
  // The refused turn must leave the newer file byte for byte as it was.
  expect(readFileSync(path, 'utf8')).toBe(newer)

  // A directory at the path makes reading fail with something other than a missing file, which
  // alone may count as an empty history.
  rmSync(path)
  mkdirSync(path)
  await expect(store.readMetrics()).rejects.toThrow('EISDIR')
  const never = {} as never
  const usage = openUsage({ ...base, dataDir, askOnce: never, providers: never, sessions: never })
  // The store cannot write here, yet the hook that reports use must not reject, or the failure
  // would reach the session. The check after it finds no further metrics file beside the
  // directory.
  await usage.sessionModule.onUse?.('s', { provider: 'p', model: 'm', tokensIn: 1, tokensOut: 1 }, 1)
  usage.dispose()
  expect(readdirSync(dataDir).filter((name) => name.startsWith('metrics'))).toEqual(['metrics.json'])
})

test('days go when they are older than the person wants to keep them', async () => {
  const { config, store, record, path, goTo } = open({ 'metrics.enabled': true, 'metrics.retentionDays': 30.5 })
  for (const day of ['2026-01-01', '2026-07-28', '2026-07-29', '2026-08-20', '2026-08-28']) {
    goTo(Date.parse(day))
    await record({})
  }
  // The half day of 30.5 does not count: 29 July is exactly 30 days before 28 August and stays,
  // while 28 July goes.
  const { buckets } = await store.readMetrics()
  expect(buckets.map(({ date }) => date)).toEqual(['2026-07-29', '2026-08-20', '2026-08-28'])
  // Old days are taken out of the file too, not just left out of the answer.
  expect(readFileSync(path, 'utf8')).not.toContain('2026-07-28')

  await config.set(metricsRetentionDays, 1)
  goTo(AUGUST + 7 * 86_400_000)
  expect(await store.readMetrics()).toMatchObject({ buckets: [] })
  // After everything was removed there is no line to join, so the first turn writes the file anew
  // and the second is added to its line.
  await record({})
  await record({})
  expect(await store.readMetrics()).toMatchObject({ totalTurns: 2 })
})

test('the latest month is read without the years before it', async () => {
  // A thousand days back from August 2026 reach into December 2023, so February 2024 is covered in
  // full.
  const days = Array.from({ length: 1000 }, (_, day) => new Date(AUGUST - day * 86_400_000).toISOString().slice(0, 10))
  const buckets = days.flatMap((date) =>
    ['a', 'b', 'c'].map((model) => ({ date, provider: 'anthropic', model, tokensIn: 1, tokensOut: 1, turns: 1 })),
  )
  // The buckets are in one long line under plain numbers as keys, so the first recorded turn has
  // to lay the file out in lines.
  const history = { version: 2, buckets: Object.fromEntries(buckets.entries()) }
  const { store, record, goTo, path, dataDir } = open(undefined, history)
  const countTurns = async (month: string) => (await store.readMonth(month)).reduce((sum, { turns }) => sum + turns, 0)
  await record({})
  // The clock was wrong for a moment.
  goTo(Date.parse('2020-01-01'))
  // This day is earlier than the last one in the file, so it cannot simply be appended. The file
  // is sorted again, which keeps the latest days at the end, where the month is read.
  await record({})
  goTo(AUGUST)
  await record({})
  // August has 28 days so far with three models each, plus the two turns recorded on the 28th.
  // February 2024 has 29 days.
  expect([await countTurns('2026-08'), await countTurns('2024-02')]).toEqual([28 * 3 + 2, 29 * 3])

  // Overwrites 20 bytes with zeros; `at` is negative and counts from the end of the file.
  const damage = (at: number) => {
    const content = readFileSync(path)
    content.fill(0, content.length + at, content.length + at + 20)
    writeFileSync(path, content)
  }
  // This lies far before the last 64 KiB, in which the month is found, so the count stays the
  // same.
  damage(-200_000)
  expect(await countTurns('2026-08')).toBe(28 * 3 + 2)
  // Now the last line itself is hit. The end cannot be parsed, the whole file is read instead and
  // found damaged, and so it is set aside and the month is empty.
  damage(-100)
  expect(await countTurns('2026-08')).toBe(0)
  expect(readdirSync(dataDir).some((name) => name.startsWith('metrics.json.corrupt-'))).toBe(true)
})

test('a spreadsheet gets numbers as they are, and no formula', async () => {
  const { record, readCsv } = open()
  // One turn covers a formula, a comma with quotation marks, and a cost that would otherwise be
  // written with an exponent. The account `secret` must not appear in the lines.
  await record({ provider: '=1+1', model: 'model,"one"', account: 'secret', costUsd: 1e-7 })
  for (const model of ['+1', '-1', '@A1', '\t=1']) await record({ provider: 'z', model })
  // The leading apostrophe makes a text of what would be a formula. A tab alone needs no quotation
  // marks, and the last empty entry comes from the final line break.
  expect(await readCsv()).toEqual({
    filename: 'loomdesk-metrics-2026-08-28.csv',
    lines: [
      'date,provider,model,inputTokens,outputTokens,cacheReadTokens,cacheWriteTokens,costUsd,turns',
      `2026-08-28,'=1+1,"model,""one""",10,5,0,0,0.0000001,1`,
      ...['\t=1', '+1', '-1', '@A1'].map((model) => `2026-08-28,z,'${model},10,5,0,0,,1`),
      '',
    ],
  })
})
