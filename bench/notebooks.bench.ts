/*
 * Times the change of one cell through the notebook executor against a plain read, parse, edit and
 * flushed replacement of an equal file. Both notebooks start with the same 100 cells of random
 * picture data. The executor reads its notebook once before the timing, and then each round gives
 * the same middle cell a new source in both.
 */
import { randomBytes } from 'node:crypto'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { quickScope } from '@loomdesk/engine-core/access'
import { createNotebookExecutor } from '../src/main/notebooks/notebookExecutor.ts'
import { makeFolderOnDisk, type Measurement, replaceFile, timeByTurns } from './measure.ts'

const PLOTS = 100
/**
 * Base64 turns 3 bytes into 4 characters, so a plot takes 500,000 characters and 100 of them take
 * 50 MB.
 */
const PLOT_BYTES = 375_000

export const title = 'Notebooks'

/** Changes one cell of a notebook that is full of pictures. */
export async function bench(): Promise<Measurement[]> {
  const folder = makeFolderOnDisk()
  try {
    const project = join(folder, 'project')
    mkdirSync(project)
    // Each way has its own file, so neither finds the other's changes in it.
    const [path, barePath] = [join(project, 'a.ipynb'), join(project, 'bare.ipynb')]
    const cells = Array.from({ length: PLOTS }, (_, index) => ({
      cell_type: 'code',
      execution_count: index,
      metadata: {},
      outputs: [{ data: { 'image/png': randomBytes(PLOT_BYTES).toString('base64') }, output_type: 'display_data' }],
      source: ['plot()'],
    }))
    const notebook = JSON.stringify({ cells, metadata: {}, nbformat: 4, nbformat_minor: 4 }, null, 1)
    for (const file of [path, barePath]) writeFileSync(file, notebook)

    const execute = createNotebookExecutor({
      dataDir: join(folder, 'data'),
      getScope: () => quickScope('normal', project),
    })
    const context = { sessionId: 's', agentId: 'a', iteration: 1 }
    // The changes below pass this same context, so they come from the session and agent that have
    // read the notebook.
    await execute({ operation: 'read', path }, project, context)
    const { bare, change } = await timeByTurns(9, {
      bare(round) {
        const parsed = JSON.parse(readFileSync(barePath, 'utf8'))
        // The round is part of the source, so there is something to change each time, even in
        // round 0, where "plot()" becomes "plot(0)".
        parsed.cells[PLOTS / 2].source = [`plot(${round})`]
        replaceFile(barePath, JSON.stringify(parsed, null, 1))
      },
      change: (round) =>
        execute({ operation: 'update_cell', path, cellIndex: PLOTS / 2, source: `plot(${round})` }, project, context),
    })
    return [
      {
        name: 'a cell changed among 50 MB of plots',
        value: change,
        unit: 'ms',
        baseline: { name: 'bare JSON.parse and stringify', value: bare },
        goal: { underTimes: 1.5 },
        detail: 'Both with the file read before and written safely after.',
      },
    ]
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}
