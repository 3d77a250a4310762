/*
 * Times a turn in which a scripted model asks for ten file reads against a turn that asks for one,
 * while the same server takes 500 ms over its verdict on a call. The files are written first, then
 * the application gets the classifier setting and a session in auto mode, and the two kinds of
 * turn alternate in that one session. The ratio shows whether the waits for the verdicts overlap.
 */
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type Answer, startModelServer } from '../test/support/modelServer/index.ts'
import { makeFolderOnDisk, type Measurement, timeByTurns } from './measure.ts'
import { openApplication } from './services.ts'

const CALLS = 10
/** A small model takes about as long for one word. */
const THINKING_MS = 500

export const title = 'Reads that a model looks at first'

/** Each turn reads files in one answer, in a mode that lets them be read unasked. */
export async function bench(): Promise<Measurement[]> {
  const folder = makeFolderOnDisk()
  await using server = await startModelServer()
  const application = await openApplication(folder, server.url)
  try {
    const files = Array.from({ length: CALLS }, (_, index) => `file${index}.txt`)
    for (const name of files) writeFileSync(join(folder, 'project', name), 'One line.')
    // The texts that `ask` sends below equal the keys `one` and `ten`. The script under `*` gives
    // the verdict after its wait.
    server.play({
      one: [callForEach(files.slice(0, 1)), 'Done.'],
      ten: [callForEach(files), 'Done.'],
      '*': [[{ wait: THINKING_MS }, '{"verdict":"allow"}']],
    })
    const { invoke, ask, createSession } = application
    await invoke('config:set', { key: 'permissions.auxiliaryRiskClassifier', value: true })
    const sessionId = await createSession()
    await invoke('session:setMode', { sessionId, mode: 'auto' })
    // This turn is not timed, so what a session does just once stays out of both series.
    await ask(sessionId, 'one')
    // Ten verdicts one after the other would wait 5,000 ms against 500 for a single one, far
    // beyond the goal of 1.2 times.
    const { one, ten } = await timeByTurns(7, { one: () => ask(sessionId, 'one'), ten: () => ask(sessionId, 'ten') })
    return [
      {
        name: `a turn that reads ${CALLS} files`,
        value: ten,
        unit: 'ms',
        baseline: { name: 'one that reads a single file', value: one },
        goal: { underTimes: 1.2 },
        detail: `The model thinks for ${THINKING_MS} ms about each call.`,
      },
    ]
  } finally {
    await application.close()
    rmSync(folder, { recursive: true, force: true })
  }
}

function callForEach(names: readonly string[]): Answer {
  return names.map((path) => ({ call: 'read_files', input: { files: [{ path }] } }))
}
