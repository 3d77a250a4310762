/*
 * Measures how quickly the application can tell what disk space 2,000 sessions use, with `du` over
 * the same folder as the yardstick. It writes the session index, a folder per session and a turn
 * log per session, then opens the store and the log on them. One timing covers the sizes alone,
 * the other the full list that also draws on the store and the turn log.
 */
import { execFile } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { newRecord } from '../src/main/sessions/newRecord.fixture.ts'
import { measureSessionsUsage } from '../src/main/sessions/sessionFolders.ts'
import { SessionStore } from '../src/main/sessions/sessionStore.ts'
import { listStorage } from '../src/main/sessions/sessionStorage.ts'
import { TurnLog } from '../src/main/sessions/turnLog.ts'
import { makeFolderOnDisk, type Measurement, timeByTurns } from './measure.ts'
import { silentLog as log } from './silentLog.ts'

const SESSIONS = 2_000
const TURNS = 10
const TOOL_RESULTS = 4
const ROUNDS = 11

export const title = 'The space that 2,000 sessions take, 60 MB in 12,000 files'

/** What somebody waits for who wants room on the disk. */
export async function bench(): Promise<Measurement[]> {
  const dataDir = makeFolderOnDisk()
  const sessionsDir = join(dataDir, 'sessions')
  try {
    const ids = Array.from({ length: SESSIONS }, () => randomUUID())
    const sessions = ids.map((id) => newRecord(id))
    // The index lists the same ids as the folders made below. It is in place before the store
    // opens, so that the store knows every session.
    writeFileSync(join(dataDir, 'sessions.json'), JSON.stringify({ version: 1, revision: 1, sessions }))
    mkdirSync(join(dataDir, 'turns'))
    for (const id of ids) writeSession(dataDir, id)

    const store = new SessionStore({ dataDir, broadcast() {}, now: Date.now, log })
    const turnLog = new TurnLog({ dataDir, log })
    // This untimed call proves that the made-up files are understood, since a list that skipped
    // sessions would look fast. It also brings the files into the system's cache before the first
    // round.
    const listed = await listStorage({ dataDir, store, turnLog })
    if (listed.length !== SESSIONS) throw new Error(`${listed.length} sessions are listed.`)
    const known = new Set(ids)
    const times = await timeByTurns(ROUNDS, {
      sizes: () => measureSessionsUsage(sessionsDir, known),
      list: () => listStorage({ dataDir, store, turnLog }),
      // `-s` still visits the whole folder but prints a single total. The time includes starting
      // the process.
      du: () => promisify(execFile)('du', ['-s', sessionsDir]),
    })
    return [
      {
        name: 'their sizes',
        value: times.sizes,
        unit: 'ms',
        baseline: { name: 'du', value: times.du },
        goal: { underTimes: 1.5 },
      },
      {
        name: 'with their names, and how long agents have worked',
        value: times.list,
        unit: 'ms',
        baseline: { name: 'du', value: times.du },
        goal: { under: 300 },
      },
    ]
  } finally {
    rmSync(dataDir, { recursive: true })
  }
}

/**
 * A session has two files and four tool results, so 2,000 sessions make 12,000 files. They hold
 * 1,000 + 20,000 + 4 × 2,500 = 31,000 bytes each, 62 MB together. The turn file lies outside the
 * `sessions` folder, so `du` does not see it.
 */
function writeSession(dataDir: string, id: string): void {
  const folder = join(dataDir, 'sessions', id)
  const results = join(folder, 'tool-artifacts')
  mkdirSync(results, { recursive: true })
  writeFileSync(join(folder, `${id}.json`), 'x'.repeat(1_000))
  writeFileSync(join(folder, `${id}.messages.json`), 'x'.repeat(20_000))
  for (let index = 0; index < TOOL_RESULTS; index++) writeFileSync(join(results, `${index}.txt`), 'x'.repeat(2_500))
  const counts = { startedAt: 0, endedAt: 0, tokensIn: 1, tokensOut: 1, provider: 'anthropic', model: 'm' }
  // Ten turns of 1 ms each, with message counts that rise from 0 to 18 in steps of two.
  const turns = Array.from({ length: TURNS }, (_, index) => ({ ...counts, messageCount: 2 * index, durationMs: 1 }))
  writeFileSync(join(dataDir, 'turns', `${id}.json`), JSON.stringify({ turns }))
}
