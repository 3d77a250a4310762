/*
 * Measures boards from two sides: the store on its own, with a long history behind each edit, and
 * the running application, where a box is dragged on a small and a large board. The edits are
 * compared with a bare write of the same bytes, and they are also watched for how long they hold
 * the event loop. Both sides get their diagrams from draw, so that boards differ only in their
 * number of boxes.
 */
import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as sleep } from 'node:timers/promises'
import type { FlowboardDiagram } from '@loomdesk/ipc/areas/flowboard'
import type { Page } from 'playwright-core'
import type { TestContext } from 'vitest'
import { FlowboardStore } from '../src/main/flowboards/flowboardStore.ts'
import { connectNodes, createEmptyDiagram, createNode, updateNode } from '../src/shared/flowboards/diagram.ts'
import { ask } from '../test/app/ask.ts'
import { Computer } from '../test/support/application.ts'
import { startModelServer } from '../test/support/modelServer/index.ts'
import { buildWhenStale } from '../tools/build.ts'
import { makeFolderOnDisk, type Measurement, median, replaceFile, timeByTurns } from './measure.ts'
import { silentLog } from './silentLog.ts'
import { timeFromInput } from './timeFromInput.ts'

const [SMALL, LARGE] = [50, 2_000]
const DRAGS = 3
const MOVES = 20
const STORED = 500
const REVISIONS = 51
const EDITS = 50

declare global {
  /** On the page. */
  var moved: [Promise<number>]
}

export const title = 'Boards'

/** What people feel who drag a box, and what the edits of agents cost meanwhile. */
export async function bench(): Promise<Measurement[]> {
  return [...(await measureEdits()), await measureDrags()]
}

async function measureEdits(): Promise<Measurement[]> {
  const dataDir = makeFolderOnDisk()
  try {
    const store = new FlowboardStore({ dataDir, log: silentLog, now: Date.now })
    await store.create('shop', 'Orders', { flowboardId: 'board' })
    const diagram = draw(STORED)
    // Saves the same diagram again and again, so that the edits below meet a board with a history.
    for (let revision = 0; revision < REVISIONS; revision++) {
      await store.save('shop', 'board', diagram, { source: 'agent' })
    }
    // Read after the saves, so that the bare write moves as many bytes as the store's file has
    // with its revisions.
    const contents = readFileSync(join(dataDir, 'flowboards', 'shop', 'board.json'))
    // Each call needs another x, or the edit would change nothing. The timed rounds pass their
    // number, and the watched ones below pass it negated.
    const moveBox = (x: number) =>
      store.change('shop', 'board', { source: 'agent' }, (current) => ({
        diagram: updateNode(current, 'box-3', { position: { x, y: 0 } }),
        result: undefined,
      }))
    const { edit, write } = await timeByTurns(EDITS, {
      edit: moveBox,
      write: () => replaceFile(join(dataDir, 'bare.json'), contents),
    })
    // Apart from the bare writes, which hold the process themselves.
    const holds = monitorEventLoopDelay({ resolution: 1 })
    holds.enable()
    // The monitor works with a timer. It gets 10 ms to tick before the first edit, so that a hold
    // has an earlier tick to be measured from.
    await sleep(10)
    for (let round = 0; round < EDITS; round++) await moveBox(-round)
    holds.disable()
    // The monitor counts in nanoseconds, so 12,000,000 becomes 12 ms. It tells the longest delay
    // of all edits and not a median, because a single long hold is what people notice.
    return [
      {
        name: `an agent's edit of ${STORED} boxes with ${REVISIONS} revisions`,
        value: edit,
        unit: 'ms',
        baseline: { name: `write, flush and rename ${Math.round(contents.length / 1e6)} MB`, value: write },
        goal: { underTimes: 1.5 },
      },
      {
        name: 'the longest hold of the main process in such edits',
        value: holds.max / 1e6,
        unit: 'ms',
        goal: { under: 50 },
      },
    ]
  } finally {
    rmSync(dataDir, { recursive: true })
  }
}

async function measureDrags(): Promise<Measurement> {
  buildWhenStale()
  await using server = await startModelServer()
  await using closing = new AsyncDisposableStack()
  const computer = new Computer({
    onTestFinished: (end) => closing.defer(async () => end({ task: {} } as TestContext)),
  })
  const repoPath = join(computer.folder, 'shop')
  mkdirSync(repoPath)
  const application = await computer.start()
  const page = application.page!
  await ask(application, 'provider:upsert', { type: 'openai-compatible', name: 'Mine', baseUrl: server.url })
  while ((await ask(application, 'provider:modelOptions')).length === 0) await sleep(50)
  const project = { organizationId: 'local', title: 'Shop', idea: '', repoPath }
  const created = await ask(application, 'project:create', project)
  // A refusal comes back as a value and not as an exception. Without this check the bench would go
  // on without a project.
  if (!created.ok) throw new Error(created.error)
  const projectId = created.project.id
  for (const boxes of [SMALL, LARGE]) {
    const board = { projectId, environmentId: 'local', title: `${boxes} boxes`, request: 'Draw' }
    const begun = await ask(application, 'project:flowboardCreate', board)
    if (!begun.ok) throw new Error(begun.error)
    // The save names the revision it builds on, which is the one the new board was created with.
    const { id: flowboardId, revision: baseRevision } = begun.flowboard
    const change = { projectId, flowboardId, clientMutationId: 'bench', baseRevision, diagram: draw(boxes) }
    const saved = await ask(application, 'project:flowboardSave', change)
    if (!saved.ok) throw new Error(saved.error)
  }

  // Each drag adds 20 times, so after three rounds the median is taken over 60 moves for each size
  // and not over three drags.
  const times = { small: [] as number[], large: [] as number[] }
  // Changing between the boards also makes each drag open its board afresh, as the other one was
  // shown before.
  for (let round = 0; round < DRAGS; round++) {
    times.small.push(...(await dragBox(page, SMALL)))
    times.large.push(...(await dragBox(page, LARGE)))
  }
  return {
    name: `one of ${LARGE} boxes dragged, from a move to its picture`,
    value: median(times.large),
    unit: 'ms',
    baseline: { name: `one of ${SMALL}`, value: median(times.small) },
    goal: { underTimes: 4 },
  }
}

/** Opens a board and drags a box from its middle. Answers the milliseconds from each move to the picture that follows. */
async function dragBox(page: Page, boxes: number): Promise<number[]> {
  await page.getByRole('navigation', { name: 'Sessions' }).getByText(`${boxes} boxes`, { exact: true }).click()
  // All of them are in view.
  await page.waitForFunction((count) => document.querySelectorAll('[data-box]').length === count, boxes)
  // Needs an even number of boxes, or the id would have a fraction: 50 gives box-28 and 2000 gives
  // box-1003.
  const box = page.locator(`[data-box=box-${boxes / 2 + 3}]`)
  await box.hover()
  const { x, y, width, height } = (await box.boundingBox())!
  await page.mouse.down()
  const times: number[] = []
  for (let move = 1; move <= MOVES; move++) {
    // A new listener for each move, set before the pointer moves. The condition holds at once, so
    // the next picture counts, whatever it shows.
    await page.evaluate(`globalThis.moved = [(${String(timeFromInput)})('pointermove', () => true)]`)
    // And back, or the box would lie below the next one.
    await page.mouse.move(x + width / 2 + Math.min(move, MOVES - move) * 2, y + height / 2)
    times.push(...(await page.evaluate(() => Promise.all(moved))))
  }
  // Proves that the box was really dragged, since moves over a still board would be timed just as
  // well. It has to come before the button is released.
  await page.locator('.dragging[data-box]').waitFor()
  await page.mouse.up()
  return times
}

/** Rows of boxes, each with a line to the next. */
function draw(boxes: number): FlowboardDiagram {
  // Makes the board wider than high, as columns are 200 apart and rows 100: 50 boxes take 6
  // columns and 9 rows, 2000 take 38 and 53.
  const columns = Math.ceil(Math.sqrt(boxes * 0.7))
  let diagram = createEmptyDiagram()
  for (let index = 0; index < boxes; index++) {
    const position = { x: (index % columns) * 200, y: Math.floor(index / columns) * 100 }
    const id = `box-${index}`
    // The helpers hand back the changed diagram, so each result has to be kept for the next step.
    // A box is added before the line that leads to it, and the first has none, so 500 boxes get
    // 499 lines.
    diagram = createNode(diagram, { id, position, data: { label: `Box ${index}` } }).diagram
    if (index > 0) diagram = connectNodes(diagram, { source: `box-${index - 1}`, target: id }).diagram
  }
  return diagram
}
