/*
 * Measures the session store with 2,000 records in one JSON file: opening it up to the finished
 * list, and updating a single session. Each has a bare counterpart on equal data, which is reading
 * and parsing the file, or replacing a file of the same size. The gap between the two is what the
 * store itself adds.
 */
import { hash, randomUUID } from 'node:crypto'
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { logger } from '../src/main/platform/index.ts'
import { newRecord } from '../src/main/sessions/newRecord.fixture.ts'
import { SessionStore } from '../src/main/sessions/sessionStore.ts'
import { makeFolderOnDisk, type Measurement, replaceFile, timeByTurns } from './measure.ts'

const SESSIONS = 2_000
const DELIVERED_MESSAGES = 20
const ROUNDS = 50

export const title = 'The list of 2,000 sessions, 5 MB'

/** What somebody with very many sessions waits for: the list after the start, and each change of one session. */
export async function bench(): Promise<Measurement[]> {
  const dataDir = makeFolderOnDisk()
  try {
    const file = join(dataDir, 'sessions.json')
    const sessions = Array.from({ length: SESSIONS }, createRecord)
    // Serialized once, so that `sessions.json` and the bare write below have exactly the same
    // bytes at the outset.
    const contents = Buffer.from(JSON.stringify({ version: 1, revision: 1, sessions }))
    writeFileSync(file, contents)
    // Each call gives a store that has nothing in memory yet, which makes `list` below a real
    // start.
    const openStore = () => new SessionStore({ dataDir, broadcast() {}, now: Date.now, log: logger })

    const store = openStore()
    // A round takes the record at its own index, so each update touches another session. `ROUNDS`
    // must therefore stay below `SESSIONS`, as 50 is below 2,000.
    const changes = await timeByTurns(ROUNDS, {
      change: (round) => store.update(sessions[round]!.id, () => ({ state: 'running', updatedAt: Date.now() })),
      write: () => replaceFile(join(dataDir, 'bare.json'), contents),
    })
    const starts = await timeByTurns(ROUNDS, {
      list: () => openStore().list(),
      parse: () => JSON.parse(readFileSync(file, 'utf8')) as unknown,
    })
    return [
      {
        name: 'from its file to the list',
        value: starts.list,
        unit: 'ms',
        baseline: { name: 'read and parse', value: starts.parse },
        goal: { under: 300 },
      },
      {
        name: 'a change of one session',
        value: changes.change,
        unit: 'ms',
        baseline: { name: 'write, flush and rename', value: changes.write },
        goal: { underTimes: 1.5 },
      },
    ]
  } finally {
    rmSync(dataDir, { recursive: true })
  }
}

/**
 * The ledger makes up most of the file. An entry is a UUID of 36 characters and a hash of 64, with
 * quotes and punctuation 106, so 20 entries take about 2,100 bytes and 2,000 sessions over 4 MB.
 */
function createRecord() {
  const delivered = Array.from({ length: DELIVERED_MESSAGES }, () => [randomUUID(), hash('sha256', randomUUID())])
  return newRecord(randomUUID(), {
    title: 'A session about something',
    clientMessageLedger: Object.fromEntries(delivered),
  })
}
