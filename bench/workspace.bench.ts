/*
 * Measures the interface in a real browser: what it loads, how soon a message can be written, how
 * smoothly the sidebar moves and how many rows one event draws. Seven starts with 50 sessions give
 * the first two figures, and one page with 2,000 sessions gives the others. The functions handed
 * to the page run there and leave their findings in its globals, from where they are read back.
 * The answers are set before a page opens, since it asks for its sessions while it starts.
 */
import type { EventEnvelope } from '@loomdesk/ipc'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import type { Page } from 'playwright-core'
import { sessionOf } from '../src/renderer/src/components/sessions/sessions.fixture.ts'
import { InterfaceBrowser } from '../test/support/interface.ts'
import { buildWhenStale } from '../tools/build.ts'
import { answerWith } from './answerWith.ts'
import { type Measurement, median } from './measure.ts'

const SESSIONS = 2000
/**
 * About 16.7 ms, the time of one picture at 60 a second.
 */
const PICTURE_MS = 1000 / 60

/** In the browser. */
declare const playEvent: (event: EventEnvelope) => void
/**
 * Set in the page by followDrawnSessions. The declaration only tells the compiler of it.
 */
declare const drawnSessions: string[]
declare const pictureTimes: number[]

export const title = 'The page, with 2,000 sessions'

/** Opens the interface in a real browser, and scrolls, switches and changes a sidebar with very many sessions. */
export async function bench(): Promise<Measurement[]> {
  buildWhenStale()
  const browser = await InterfaceBrowser.start()
  try {
    const starts: Awaited<ReturnType<typeof measureStart>>[] = []
    for (let start = 0; start < 7; start++) starts.push(await measureStart(browser))
    const interactiveMs = median(starts.map(({ interactive }) => interactive))
    const { bytes } = starts[0]!

    answerWith(listSessions())
    const page = await browser.open('desktop', { prepare: followDrawnSessions })
    // Exact, because the text would otherwise also match "Session 400". The session is in the list
    // of active ones, as 40 % 40 is below 20.
    await page.getByRole('navigation').getByText('Session 40', { exact: true }).waitFor()
    await page.evaluate(nextPicture)
    await page.evaluate(() => {
      // Emptied in place, because the hook goes on pushing into this same array. A new one would
      // stay empty.
      drawnSessions.length = 0
      // The session was listed as idle, since 40 % 7 is 5, so "running" is a real change for its
      // row.
      const payload = { state: 'running', pendingApproval: false, title: 'Session 40' } as const
      playEvent({ kind: 'session-state', sessionId: 's40', payload })
    })
    await page.evaluate(nextPicture)
    const drawn = await page.evaluate(() => drawnSessions)
    const scrolling = await measurePictures(page, async () => {
      // The wheel scrolls what is under the pointer, so the pointer has to be over the sidebar
      // first.
      await page.mouse.move(100, 400)
      for (let step = 0; step < 60; step++) await page.mouse.wheel(0, 400)
    })
    const switching = await measurePictures(page, async () => {
      for (let time = 0; time < 5; time++) {
        await page.getByRole('button', { name: 'Show archived sessions' }).click()
        await page.getByRole('button', { name: 'Show active sessions' }).click()
      }
    })
    return [
      { name: 'what it reads before it can be used, not compressed', value: bytes / 1000, unit: 'kB' },
      { name: 'from its address to a message that can be written', value: interactiveMs, unit: 'ms' },
      describePictures('pictures late in scrolling the sidebar', scrolling),
      describePictures('pictures late in showing archived sessions and back', switching),
      { name: 'rows that an event of one session draws', value: drawn.length, unit: 'rows', goal: { under: 2 } },
    ]
  } finally {
    await browser.close()
  }
}

/**
 * The time counts from the start of the navigation, where performance.now() begins, to the first
 * picture after the message field appeared. The bytes are the sizes of the loaded files in the
 * browser's own map; a path that is not in it adds 0. The document itself is not counted, because
 * it is no "resource" entry.
 */
async function measureStart(browser: InterfaceBrowser): Promise<{ bytes: number; interactive: number }> {
  answerWith(listSessions().slice(0, 50))
  const page = await browser.open('desktop')
  await page.getByRole('textbox', { name: 'Message' }).waitFor()
  await page.evaluate(nextPicture)
  const { files, interactive } = await page.evaluate(() => {
    const files = performance.getEntriesByType('resource').map(({ name }) => new URL(name).pathname)
    return { files, interactive: performance.now() }
  })
  await page.context().close()
  const bytes = files.reduce((sum, path) => sum + Buffer.byteLength(browser.files.get(path) ?? ''), 0)
  return { bytes, interactive }
}

/** Ends when what was changed before is on the screen. */
function nextPicture(): Promise<void> {
  // A frame's callback runs before the browser paints, and a timeout set in it runs afterwards.
  // The callback alone would end too early.
  return new Promise((resolve) => void requestAnimationFrame(() => setTimeout(resolve)))
}

/** How long each picture took that was drawn while the work went on. */
async function measurePictures(page: Page, work: () => Promise<void>): Promise<number[]> {
  await page.evaluate(() => {
    Object.assign(globalThis, { pictureTimes: [] })
    // Asks for the next frame each time, so it notes the start of one picture after another while
    // the work goes on.
    const follow = (time: number) => {
      pictureTimes.push(time)
      requestAnimationFrame(follow)
    }
    requestAnimationFrame(follow)
  })
  await work()
  const times = await page.evaluate(() => pictureTimes)
  // The slice shifts the list by one, so times[index] is the picture before: starts at 0, 16 and
  // 50 give 16 and 34.
  return times.slice(1).map((time, index) => time - times[index]!)
}

/**
 * Late means longer than 25 ms, one and a half pictures. One that misses its turn takes about 33
 * ms and counts, while small variations around 16.7 ms do not.
 */
function describePictures(name: string, pictures: readonly number[]): Measurement {
  return {
    name,
    value: pictures.filter((ms) => ms > PICTURE_MS * 1.5).length,
    unit: 'pictures',
    goal: { under: 1 },
    detail: `The longest of ${pictures.length} took ${Math.max(...pictures).toFixed(0)} ms.`,
  }
}

/** React tells its developer tools of every change. A row that has got other properties was drawn again. */
function followDrawnSessions(): void {
  // The part of React's internal tree that is read here: a node knows its first child, and each
  // child the next one.
  interface Fiber {
    child: Fiber | null
    sibling: Fiber | null
    memoizedProps: { session?: { id: string }; isTabStop?: boolean } | null
  }
  // This function runs in the page, so it makes its own array and shares it as a global.
  const drawnSessions: string[] = []
  let known = new Map<string, object>()
  Object.assign(globalThis, {
    drawnSessions,
    __REACT_DEVTOOLS_GLOBAL_HOOK__: {
      supportsFiber: true,
      inject: () => 1,
      onCommitFiberUnmount() {},
      onCommitFiberRoot(_: number, root: { current: Fiber }) {
        const rows = new Map<string, object>()
        // A stack of nodes still to visit. The walk ends when pop finds it empty.
        const open = [root.current]
        for (let fiber = open.pop(); fiber; fiber = open.pop()) {
          const props = fiber.memoizedProps
          // A row is known by having both properties. Nothing below it is visited, but its
          // siblings are.
          if (props?.session && props.isTabStop !== undefined) rows.set(props.session.id, props)
          else if (fiber.child) open.push(fiber.child)
          if (fiber.sibling) open.push(fiber.sibling)
        }
        for (const [id, props] of rows) {
          const before = known.get(id)
          // Compares by identity, so a new session object with equal content counts as well. A row
          // that was not there at the commit before is not counted, as it has nothing to be
          // compared with.
          if (before && Object.entries(props).some(([name, value]) => Reflect.get(before, name) !== value)) {
            drawnSessions.push(id)
          }
        }
        // Replaced at each commit, so a row that left the page and returns counts as new.
        known = rows
      },
    },
  })
}

/**
 * Of every 40 sessions the first 20 are active and the rest archived, which makes 1,000 of each.
 * Each of the 20 projects gets 50 of both kinds, and a lower index means a later update.
 */
function listSessions(): SessionSummary[] {
  return Array.from({ length: SESSIONS }, (_, index) =>
    sessionOf(`s${index}`, {
      title: `Session ${index}`,
      projectPath: `/project-${index % 20}`,
      state: index % 7 === 0 ? 'completed' : 'idle',
      archived: index % 40 >= 20,
      updatedAt: SESSIONS - index,
    }),
  )
}
