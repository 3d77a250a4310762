/*
 * Times the change of one status in a stored plan of 300 tasks and 1,000 revisions, against
 * writing and flushing a file of the same size. The plan is put on disk directly, before the store
 * is made. A few changes that are not timed come first, and only then is the file read for the
 * baseline, so that both sides handle contents of the same shape.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { PlanStore } from '../src/main/plans/planStore.ts'
import { makeFolderOnDisk, type Measurement, replaceFile, timeByTurns } from './measure.ts'
import { silentLog } from './silentLog.ts'

const TASKS = 300
const REVISIONS = 1_000
const ROUNDS = 50

export const title = 'A plan of 300 tasks and 1,000 revisions'

/** What each step of an agent costs that sets a task to "done". */
export async function bench(): Promise<Measurement[]> {
  const dataDir = makeFolderOnDisk()
  try {
    const file = join(dataDir, 'plans', 'plan.json')
    const items = Array.from({ length: TASKS }, (_, index) => ({
      id: `task-${index}`,
      title: `Do the part number ${index} of the work`,
      note: 'x'.repeat(100),
      status: 'pending',
      type: 'task',
      ...(index > 0 && { dependsOn: [`task-${index - 1}`] }),
    }))
    const changes = { added: 0, changed: 1, removed: 0, taskIds: ['task-0'] }
    const revisions = Array.from({ length: REVISIONS }, (_, revision) => {
      // Only the newest revision, number 999, carries the tasks. The others have an empty list and
      // are marked as trimmed.
      const isWhole = revision === REVISIONS - 1
      const content = isWhole ? { items } : { items: [], itemsTrimmed: true }
      return { revision, timestamp: revision, source: 'agent', ...content, changes }
    })
    mkdirSync(join(dataDir, 'plans'))
    writeFileSync(file, JSON.stringify({ revisions }))

    const store = new PlanStore({ dataDir, log: silentLog, now: Date.now })
    // Every call needs a task that is still pending, or there would be no change to store. The
    // first five take tasks 299 down to 295 and the timed rounds 0 to 49, so ROUNDS + 5 must not
    // exceed TASKS.
    const setDone = (round: number) =>
      store.update('plan', () => [{ op: 'update', id: `task-${round}`, status: 'done' as const }])
    // From then on, as many revisions have their items as ever will.
    for (let round = 0; round < 5; round++) await setDone(TASKS - 1 - round)
    const contents = readFileSync(file)
    const { change, write } = await timeByTurns(ROUNDS, {
      change: setDone,
      // Writes beside the folder of plans, so the store's own file stays untouched.
      write: () => replaceFile(join(dataDir, 'bare.json'), contents),
    })
    return [
      {
        name: 'a change of one status',
        value: change,
        unit: 'ms',
        baseline: { name: `write, flush and rename ${Math.round(contents.length / 1000)} kB`, value: write },
        goal: { underTimes: 3 },
      },
    ]
  } finally {
    rmSync(dataDir, { recursive: true })
  }
}
