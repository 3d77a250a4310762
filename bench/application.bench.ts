/*
 * Measures the real application on a furnished desktop: how long it takes to start, how much
 * memory it holds when idle, how fast it answers clicks and keys, and how soon its window returns
 * from the panel. Each start runs until findUsable sees a usable workspace on the page, and bare
 * browser windows give the baseline. The parts run one after the other, and each running
 * application is closed before the next one starts.
 */
import { readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { PretendDesktop } from '@loomdesk/desktop-shell/pretendDesktop'
import type { ProviderMessage } from '@loomdesk/engine-shared'
import type { Page } from 'playwright-core'
import { startModelServer } from '../test/support/modelServer/index.ts'
import { buildWhenStale } from '../tools/build.ts'
import { openBareWindow } from './bareWindow.ts'
import { Desktop, type RunningDesktop } from './desktop.ts'
import { type Measurement, median } from './measure.ts'
import { listProcessTree, readMemory } from './memory.ts'
import { timeFromInput } from './timeFromInput.ts'

const STARTS = 9
const SESSIONS = 9
const MESSAGES = 12
const IDLE_MS = 3000
const CLOSED_MS = 1000

declare global {
  /** On the page. */
  var timeFrom: typeof timeFromInput
  var times: Promise<number>[]
}

export const title = 'The application, with 500 sessions, 20 projects and 10 providers'

/** What people feel of the whole: from `npm start` to the first word of an answer. */
export async function bench(): Promise<Measurement[]> {
  // Building comes before all starts, so that it is in none of the times.
  buildWhenStale()
  await using server = await startModelServer()
  // The wait follows the first words, so it does not count in the time to the first word.
  server.play({ '*': [['An answer begins.', { wait: 300 }, ' It ends.']] })
  const desktop = new Desktop()
  try {
    await desktop.furnish({
      sessions: 500,
      projects: 20,
      providers: 10,
      modelServer: server.url,
      messages: writeTalk(),
    })
    // Kept apart from the starts below and reported on its own, since later starts find what this
    // one has left behind.
    const first = await start(desktop)
    await first.running.close()

    const bare: number[] = []
    const starts: Start[] = []
    // Bare windows and starts alternate, so that a busy spell of the computer weighs on both.
    for (let round = 0; round < STARTS; round++) {
      bare.push(await openBareWindow(desktop.bareProfile))
      const begun = await start(desktop)
      await begun.running.close()
      starts.push(begun)
    }
    // Each part has its own median, so the two need not add up to the median of the whole.
    const spent = (part: keyof Start['spent']) => Math.round(median(starts.map((begun) => begun.spent[part])))

    const { running } = await start(desktop)
    // Memory comes before use, while the application has only started. Opened sessions and answers
    // would add to it.
    const memory = await measureMemory(running, desktop.bareProfile)
    const felt = await useIt(running.page)
    await running.close()
    const back = await comeBack(desktop, median(bare))
    return [
      {
        name: 'from `npm start` to a usable workspace',
        value: median(starts.map(({ usable }) => usable)),
        unit: 'ms',
        baseline: { name: 'a bare browser window', value: median(bare) },
        goal: { under: 1500 },
        detail: `${spent('window')} ms until the window loads its page, ${spent('workspace')} ms until the workspace is there`,
      },
      { name: 'the same for the first time on a computer', value: first.usable, unit: 'ms' },
      ...back,
      ...memory,
      ...felt,
    ]
  } finally {
    await desktop.remove()
  }
}

interface Start {
  running: RunningDesktop
  /** Milliseconds. */
  usable: number
  /**
   * The two parts of `usable`. Started at 1000, loading at 1600 and usable at 2100 give 600 for
   * the window and 500 for the workspace, together 1100.
   */
  spent: { window: number; workspace: number }
}

/** Ends when the sessions are listed and a message can be written. */
async function start(desktop: Desktop): Promise<Start> {
  const running = await desktop.start()
  const { page, startedAt } = running
  const usableAt = await findUsable(page)
  // timeOrigin is the moment the page began to load, in milliseconds since the epoch, so it can be
  // set against Date.now().
  const loadedAt = await page.evaluate(() => performance.timeOrigin)
  const spent = { window: loadedAt - startedAt, workspace: usableAt - loadedAt }
  return { running, usable: usableAt - startedAt, spent }
}

/** Answers when the picture was begun with which the workspace is usable. */
async function findUsable(page: Page): Promise<number> {
  const found = await page.waitForFunction(
    () => {
      // Zero keeps the wait going, while a time is truthy, ends it and becomes the result. The
      // clock is read on the page, so the way back to this process does not count.
      const isUsable =
        document.querySelector('textarea') !== null &&
        [...document.querySelectorAll('nav span')].some(({ textContent }) => textContent === 'Session 3')
      return isUsable ? Date.now() : 0
    },
    undefined,
    // The page looks before each picture. Whoever waits from outside asks ever more rarely, at last every half second.
    { polling: 'raf' },
  )
  return found.jsonValue()
}

/** Closes the window, and has the icon in the panel bring it back. */
async function comeBack(desktop: Desktop, bare: number): Promise<Measurement[]> {
  // An empty list adds no rows to the result.
  if (process.platform !== 'linux') return []
  const panel = await PretendDesktop.start(desktop.folder)
  panel.openPanel()
  // The address has to be set before the start below, as the icon is then awaited in the panel
  // behind it.
  desktop.sessionBus = panel.address
  const { running } = await start(desktop)
  await panel.seeIcon()
  const times: number[] = []
  for (let round = 0; round < STARTS; round++) {
    await running.page.close()
    // Leaves the closing time to end, so that it does not run into the time of the return.
    await sleep(CLOSED_MS)
    const pressedAt = Date.now()
    await panel.pressIcon()
    // The new window has a page of its own. It replaces the closed one, so that the next round
    // closes the right window.
    running.page = (await desktop.findWindow(pressedAt)).page
    times.push((await findUsable(running.page)) - pressedAt)
  }
  panel.closePanel()
  await running.close()
  panel.end()
  return [
    {
      name: 'from the icon in the panel to a usable workspace',
      value: median(times),
      unit: 'ms',
      baseline: { name: 'a bare browser window', value: bare },
      goal: { underTimes: 1.2 },
    },
  ]
}

async function measureMemory({ processId }: RunningDesktop, bareProfile: string): Promise<Measurement[]> {
  if (process.platform !== 'linux') return []
  await sleep(IDLE_MS)
  // npm waits above it.
  const main = listProcessTree(processId).findLast((id) =>
    readFileSync(`/proc/${id}/cmdline`, 'utf8').includes('run.mjs'),
  )!
  // Counts from the last process in the tree whose command line names run.mjs, together with all
  // below it. npm itself stays out of the sum.
  const all = readMemory(listProcessTree(main))
  // Filled in by the callback, while the bare window is open. That window idles as long as the
  // application did, so both are compared in the same state.
  let bare = Number.NaN
  await openBareWindow(bareProfile, async (browserId) => {
    await sleep(IDLE_MS)
    bare = readMemory(listProcessTree(browserId))
  })
  return [
    { name: 'memory of the idle main process', value: readMemory([main]), unit: 'MB' },
    {
      name: 'memory of all its idle processes',
      value: all,
      unit: 'MB',
      baseline: { name: 'a bare browser window', value: bare },
    },
  ]
}

async function useIt(page: Page): Promise<Measurement[]> {
  // Code that runs on the page cannot see this module, so the function goes there as its source
  // text. It must therefore not use anything from outside its own body.
  await page.evaluate(`globalThis.timeFrom = ${String(timeFromInput)}`)
  const openings: number[] = []
  // Opens sessions 4 to 12, each once, so that no click meets a session that this loop has shown
  // before.
  for (let session = 4; session < 4 + SESSIONS; session++) {
    // The clock is set before the click. Its promise waits in a global, because evaluate would
    // wait for a returned one and the click would never come. The space at the end of the title
    // keeps 'Session 4 ' from matching 'Session 40'.
    await page.evaluate((title) => {
      const isOpen = () => document.title.startsWith(title) && document.querySelector('[role=log] article') !== null
      globalThis.times = [timeFrom('click', isOpen)]
    }, `Session ${session} `)
    await page.getByRole('navigation').getByText(`Session ${session}`, { exact: true }).click()
    openings.push(...(await page.evaluate(() => Promise.all(times))))
  }

  const shown: number[] = []
  const answered: number[] = []
  for (let message = 0; message < MESSAGES; message++) {
    // The full stop keeps 'Message 1.' from being found in 'Message 11.'.
    const text = `Message ${message}.`
    await page.getByRole('textbox', { name: 'Message' }).fill(text)
    await page.evaluate((sent) => {
      // Looks only behind the sent text, so earlier answers do not count. Before the message
      // appears this is undefined. With 'Message 1.' at the very end of the log it is an empty
      // text, which counts as shown but not as answered.
      const textBehindMessage = () => document.querySelector('[role=log]')!.textContent.split(sent)[1]
      const isShown = () => textBehindMessage() !== undefined
      const isAnswered = () => textBehindMessage()?.includes('An answer') === true
      globalThis.times = [timeFrom('keydown', isShown), timeFrom('keydown', isAnswered)]
    }, text)
    await page.keyboard.press('Enter')
    const [toMessage, toAnswer] = await page.evaluate(() => Promise.all(times))
    shown.push(toMessage!)
    answered.push(toAnswer!)
    // The next one begins when this turn is over.
    await sleep(1000)
  }
  return [
    {
      name: 'from a click to the first picture of a session',
      value: median(openings),
      unit: 'ms',
      goal: { under: 100 },
    },
    { name: 'from Enter to the message on screen', value: median(shown), unit: 'ms', goal: { under: 100 } },
    {
      name: "from Enter to the model's first word on screen",
      value: median(answered),
      unit: 'ms',
      goal: { under: 200 },
    },
  ]
}

function writeTalk(): ProviderMessage[] {
  const answer = `${'A line of **an answer** with `code`. '.repeat(12)}\n\n- one\n- two\n\n\`\`\`ts\nconst a = 1\n\`\`\`\n`
  // Questions and long answers alternate, one millisecond apart, and all lie in the past, so that
  // messages sent later come after them.
  return Array.from({ length: 200 }, (_, index) => ({
    id: `m${index}`,
    role: index % 2 ? 'assistant' : 'user',
    content: [{ type: 'text', text: index % 2 ? answer : `Question ${index}` }],
    ts: Date.now() - 1_000_000 + index,
  }))
}
