import { hash, randomUUID } from 'node:crypto'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { logger } from '../src/main/platform/index.ts'
import { newRecord } from '../src/main/sessions/newRecord.fixture.ts'
import { SessionStore } from '../src/main/sessions/sessionStore.ts'
import type { Measurement } from '../tools/bench.ts'
import { median, replaceFile, time } from './measure.ts'

const SESSIONS = 2_000
const DELIVERED_MESSAGES = 20
const ROUNDS = 50

/** What somebody with very many sessions waits for: the list after the start, and each change of one session. */
export async function bench(): Promise<Measurement[]> {
  // The system's folder for temporary files is often kept in memory, where flushing costs nothing.
  const cache = join(import.meta.dirname, '..', '.cache')
  mkdirSync(cache, { recursive: true })
  const dataDir = mkdtempSync(join(cache, 'bench-sessions-'))
  try {
    const file = join(dataDir, 'sessions.json')
    const sessions = Array.from({ length: SESSIONS }, createRecord)
    writeFileSync(file, JSON.stringify({ version: 1, revision: 1, sessions }))
    const openStore = () => new SessionStore({ dataDir, broadcastEvent() {}, now: Date.now, log: logger })

    const store = openStore()
    const changes: number[] = []
    const bare: number[] = []
    for (const { id } of sessions.slice(0, ROUNDS)) {
      changes.push(await time(() => store.update(id, () => ({ state: 'running', updatedAt: Date.now() }))))
      const contents = readFileSync(file)
      bare.push(await time(() => replaceFile(join(dataDir, 'bare.json'), contents)))
    }

    const starts: number[] = []
    const parses: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      starts.push(await time(() => openStore().list()))
      parses.push(await time(() => JSON.parse(readFileSync(file, 'utf8'))))
    }

    const [startMs, parseMs, changeMs, bareMs] = [starts, parses, changes, bare].map(median) as [
      number,
      number,
      number,
      number,
    ]
    const size = `${SESSIONS} sessions, ${(statSync(file).size / 1e6).toFixed(1)} MB`
    return [
      {
        name: `start until the list of ${size} can be shown`,
        baseline: 'read and parse the file',
        ratio: startMs / parseMs,
        detail: `${startMs.toFixed(1)} ms against ${parseMs.toFixed(1)} ms`,
      },
      {
        name: `change of the state of one of ${size}`,
        baseline: 'write, flush and rename',
        ratio: changeMs / bareMs,
        detail: `${changeMs.toFixed(1)} ms against ${bareMs.toFixed(1)} ms`,
      },
    ]
  } finally {
    rmSync(dataDir, { recursive: true })
  }
}

function createRecord() {
  const delivered = Array.from({ length: DELIVERED_MESSAGES }, () => [randomUUID(), hash('sha256', randomUUID())])
  return newRecord(randomUUID(), {
    title: 'A session about something',
    clientMessageLedger: Object.fromEntries(delivered),
  })
}
