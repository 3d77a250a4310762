/*
 * Measures a turn in which one agent spawns others, against a model server that plays scripts. The
 * names of the scripts match the texts that are asked and the tasks that are spawned, so one
 * question sets off the whole chain. The first part times three agents against the slowest alone,
 * the second counts the events that reach the page while eight agents write.
 */
import { rm } from 'node:fs/promises'
import { startModelServer } from '../test/support/modelServer/index.ts'
import { makeFolderOnDisk, type Measurement, timeByTurns } from './measure.ts'
import { openApplication } from './services.ts'

const ROUNDS = 5
const STREAMING_AGENTS = 8
const PIECES = 400

export const title = 'Agents that work for others'

const spawn = (task: string) => ({ call: 'spawn_agent', input: { task } })
/** Agents wait for their models most of the time. */
const work = (wait: number) => [
  [{ wait }, { call: 'glob', input: { pattern: '*' } }],
  [{ wait }, 'Done.'],
]

/** What it costs to have several at work at once: the time of the turn, and what the page hears of them. */
export async function bench(): Promise<Measurement[]> {
  await using server = await startModelServer()
  // The slow agent waits 2 × 1500 = 3000 ms, the quick one 2400 and the quicker one 1800. One
  // after the other they would take 7200 ms, side by side about 3000, which is why the goal can be
  // 1.1 times the slowest alone.
  server.play({
    alone: [[spawn('slow')], 'Done.'],
    together: [[spawn('slow'), spawn('quick'), spawn('quicker')], 'Done.'],
    slow: work(1500),
    quick: work(1200),
    quicker: work(900),
    talk: [Array.from({ length: STREAMING_AGENTS }, () => spawn('write')), 'Done.'],
    write: [[{ pace: 10 }, 'word '.repeat(PIECES)]],
    '*': ['Title'],
  })
  const folder = makeFolderOnDisk()
  const application = await openApplication(folder, server.url)
  try {
    const { invoke, ask } = application
    const model = { id: 'a', modelId: 'pretend-large' }
    // The 'talk' turn spawns eight agents in a single answer, so the limit has to allow that many.
    await invoke('provider:setModelMaxSubagents', { ...model, maxSubagents: STREAMING_AGENTS })
    const sessionId = await application.createSession()
    await invoke('session:setMode', { sessionId, mode: 'yolo' })
    const { together, alone } = await timeByTurns(ROUNDS, {
      alone: () => ask(sessionId, 'alone'),
      together: () => ask(sessionId, 'together'),
    })

    const times: number[] = []
    const leave = application.onEvent(({ kind }) => kind === 'task-metrics' && times.push(performance.now()))
    await ask(sessionId, 'talk')
    leave()
    // Counts from the first event to the last, without the rest of the turn. For example, 56
    // events in 4 seconds are 56 / 8 / 4 = 1.75 for each agent and second.
    const seconds = ((times.at(-1) ?? 0) - (times[0] ?? 0)) / 1000
    return [
      {
        name: 'three agents side by side',
        value: together,
        unit: 'ms',
        baseline: { name: 'the slowest alone', value: alone },
        goal: { underTimes: 1.1 },
      },
      {
        name: `what the page hears of each of ${STREAMING_AGENTS} agents that write`,
        value: times.length / STREAMING_AGENTS / seconds,
        unit: 'events/s',
        goal: { under: 2 },
      },
    ]
  } finally {
    await application.close()
    await rm(folder, { recursive: true })
  }
}
