/*
 * Checks that listing automations does not slow down as their runs pile up. Two SQLite stores hold
 * the same 50 automations, one with 250 runs and one with 250,000, and the same lists are read
 * from both by turns. openStore lets the store write one finished run for each automation and then
 * multiplies these rows with SQL.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { SqliteCronStore } from '@loomdesk/engine-core/automations'
import { loadSqliteDb } from '@loomdesk/engine-shared/db'
import { makeFolderOnDisk, type Measurement, timeByTurns } from './measure.ts'

const AUTOMATIONS = 50
const FEW = 250
const MANY = 250_000

export const title = 'Automations'

/** Compares the list of automations after years of runs with that of the first week. */
export async function bench(): Promise<Measurement[]> {
  const folder = makeFolderOnDisk()
  // That is 5 runs for each automation in one store and 5,000 in the other.
  const [few, many] = [FEW, MANY].map((runs) => openStore(join(folder, `${runs}.db`), runs)) as [Store, Store]
  try {
    const list = (store: Store) => () => {
      // One list takes less than a clock can tell.
      for (let round = 0; round < 20; round++) {
        // 50 last runs and 50 automations make 100. Any other sum means that the list is not the
        // one to be timed.
        if (store.lastRunByScheduleId().size + store.listSpecs().length !== 2 * AUTOMATIONS) throw new Error('No list')
      }
    }
    const lists = await timeByTurns(31, { few: list(few), many: list(many) })
    return [
      {
        name: `20 lists of automations with ${MANY} runs`,
        value: lists.many,
        unit: 'ms',
        baseline: { name: `with ${FEW} runs`, value: lists.few },
        goal: { underTimes: 1.2 },
      },
    ]
  } finally {
    few.close()
    many.close()
    rmSync(folder, { recursive: true, force: true })
  }
}

type Store = SqliteCronStore

/** Each automation has the same number of runs, which have ended. */
function openStore(dbPath: string, runs: number): Store {
  const store = new SqliteCronStore({ dbPath })
  for (let count = 0; count < AUTOMATIONS; count++) {
    const { specId } = store.createHubSchedule({ name: `${count}`, cronPattern: '0 9 * * *', workspaceRoot: '/repo' })
    const { runId } = store.enqueueRun({ specId, specRevision: 1, triggerKind: 'schedule' })
    store.completeRun(runId, { status: 'done' })
  }
  const db = loadSqliteDb(dbPath)
  // Copies each run once for every number. With 250,000 runs the numbers go from 1 to 4,999, and
  // 50 × 4,999 copies and the 50 originals make up the total. The number at the end gives each
  // copy its own id, and each lies that many minutes before its original, which stays the latest
  // run.
  db.exec(`
    WITH RECURSIVE numbers (number) AS (
      SELECT 1 UNION ALL SELECT number + 1 FROM numbers WHERE number < ${runs / AUTOMATIONS - 1}
    )
    INSERT INTO cron_runs (run_id, spec_id, trigger_kind, status, created_at, completed_at)
    SELECT run_id || number, spec_id, trigger_kind, status, datetime(created_at, -number || ' minutes'), completed_at
    FROM cron_runs, numbers`)
  db.close()
  return store
}
