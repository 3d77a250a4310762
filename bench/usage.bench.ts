/*
 * Times the recording of one turn when the metrics file already holds 10,000 entries, against
 * replacing a file of the same size alone. The history and the setting that enables metrics are
 * written to a new folder before the stores are made over it. The folder is removed at the end,
 * also when a step fails.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { ConfigStore } from '../src/main/platform/index.ts'
import { MetricsStore } from '../src/main/usage/index.ts'
import { makeFolderOnDisk, type Measurement, replaceFile, timeByTurns } from './measure.ts'
import { silentLog } from './silentLog.ts'

/** Three years of ten models a day. */
const DAYS = 1_000
const MODELS = 10
const ROUNDS = 50

export const title = 'The history of usage'

/** What every turn waits for once somebody has recorded their usage for years. */
export async function bench(): Promise<Measurement[]> {
  const dataDir = makeFolderOnDisk()
  const path = join(dataDir, 'metrics.json')
  try {
    writeFileSync(join(dataDir, 'config.json'), JSON.stringify({ 'metrics.enabled': true }))
    writeFileSync(path, JSON.stringify({ version: 2, buckets: describeHistory() }))
    const config = new ConfigStore(join(dataDir, 'config.json'))
    const metrics = new MetricsStore({ dataDir, log: silentLog, config, now: Date.now })
    const record = () =>
      metrics.recordTurn({
        provider: 'groq',
        model: 'model-1',
        account: 'work',
        tokensIn: 12_345,
        tokensOut: 678,
        costUsd: 0.0123,
      })
    // The first turn stays out of the timing, with whatever has to be done only once. The file is
    // read after it, so the baseline writes what is there once a turn was recorded.
    await record()
    const content = readFileSync(path, 'utf8')
    const { recording, writing } = await timeByTurns(ROUNDS, {
      recording: record,
      // Goes to a copy, so that the store's own file is left alone between its turns.
      writing: () => replaceFile(`${path}.copy`, content),
    })
    return [
      {
        name: `a turn recorded among ${DAYS * MODELS} entries`,
        value: recording,
        unit: 'ms',
        baseline: { name: 'writing their file', value: writing },
        goal: { under: 10 },
      },
    ]
  } finally {
    rmSync(dataDir, { recursive: true })
  }
}

function describeHistory() {
  const firstDay = Date.now() - DAYS * 86_400_000
  // Ten neighbours share a date: entry 25 is day 2 with model 5. The last entry, 9,999, is on day
  // 999, which is yesterday, so the history holds nothing for today.
  const buckets = Array.from({ length: DAYS * MODELS }, (_, index) => ({
    date: new Date(firstDay + Math.floor(index / MODELS) * 86_400_000).toISOString().slice(0, 10),
    provider: 'openrouter',
    account: crypto.randomUUID(),
    model: `maker/a-large-model-${index % MODELS}`,
    tokensIn: 1_234_567,
    tokensOut: 23_456,
    cacheReadTokens: 987_654,
    cacheWriteTokens: 12_345,
    turns: 34,
    costUsd: 1.234_567_890_123,
  }))
  return Object.fromEntries(buckets.entries())
}
