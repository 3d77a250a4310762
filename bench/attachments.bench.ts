/*
 * Times how long a 50 MB file takes to be attached on the page, and how quickly typed keys are
 * drawn while that goes on. The file is made on the page and attached through the file input, as
 * if somebody had picked it. The baseline sends the same bytes through plain calls to the main
 * process. One last attachment runs while keys are pressed, and watchKeys collects their times.
 */
import type { Page } from 'playwright-core'
import { startModelServer } from '../test/support/modelServer/index.ts'
import { buildWhenStale } from '../tools/build.ts'
import { Desktop } from './desktop.ts'
import { type Measurement, median } from './measure.ts'

const FILE_BYTES = 50 * 1024 * 1024
const ROUNDS = 5

declare global {
  /** On the page. */
  var keyTimes: number[]
  var largeFile: File
}

export const title = 'Files that people attach'

/** Attaches a large log while somebody goes on writing. */
export async function bench(): Promise<Measurement[]> {
  buildWhenStale()
  await using server = await startModelServer()
  const desktop = new Desktop()
  try {
    await desktop.furnish({ sessions: 1, providers: 1, modelServer: server.url, messages: [] })
    const { page, close } = await desktop.start()
    await page.getByRole('navigation').getByText('Session 0', { exact: true }).click()
    // Puts the cursor into the message box, where the keys typed later have to land.
    await page.getByRole('textbox', { name: 'Message' }).click()
    await page.evaluate(watchKeys)
    // Made on the page, so that the bytes need not travel there from this process.
    await page.evaluate(makeFile, FILE_BYTES)

    const attached: number[] = []
    const bare: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      attached.push(await attach(page))
      bare.push(await callBare(page))
    }
    // Not awaited, so that the attachment goes on while the loop below types. The word tells its
    // end from that of the timeout, which gives undefined.
    const end = attach(page).then(() => 'end')
    // Types one key about every 50 ms until the file is attached, and at least one in any case.
    do await page.keyboard.press('a')
    while ((await Promise.race([end, page.waitForTimeout(50)])) !== 'end')
    const keys = await page.evaluate(() => keyTimes)
    await close()
    return [
      {
        name: '50 MB until they are attached',
        value: median(attached),
        unit: 'ms',
        baseline: { name: 'their bytes through bare calls', value: median(bare) },
        goal: { underTimes: 1.3 },
      },
      {
        name: 'a key typed meanwhile until it is drawn',
        value: median(keys),
        unit: 'ms',
        goal: { under: 50 },
        detail: `${Math.round(Math.max(...keys))} ms at most, of ${keys.length}`,
      },
    ]
  } finally {
    await desktop.remove()
  }
}

function attach(page: Page): Promise<number> {
  return page.evaluate(async () => {
    const transfer = new DataTransfer()
    transfer.items.add(largeFile)
    const input = document.querySelector<HTMLInputElement>('input[type=file]')!
    // Files from earlier rounds stay in the list, so the end shows as a change in their number and
    // not as a first entry.
    const count = document.querySelectorAll('[aria-label="Attached files"] > li').length
    input.files = transfer.files
    const start = performance.now()
    // Setting `files` from a script fires no event, so the page has to be told.
    input.dispatchEvent(new Event('change', { bubbles: true }))
    // Waits before it looks for the first time, since the page may not have shown any progress
    // yet. The result is exact to about 5 ms.
    do await new Promise((later) => setTimeout(later, 5))
    while (
      document.querySelector('[role=progressbar]') ||
      document.querySelectorAll('[aria-label="Attached files"] > li').length === count
    )
    return performance.now() - start
  })
}

/** Reads the file and sends it, but nobody answers: the page waits for each refusal. */
function callBare(page: Page): Promise<number> {
  return page.evaluate(async () => {
    const { loomDesk } = globalThis as unknown as {
      loomDesk: { invoke(channel: string, input: unknown): Promise<void> }
    }
    const start = performance.now()
    // 50 MB make 50 calls, one after the other. In base64 each piece of 1,048,576 bytes grows to
    // 1,398,104 characters.
    for (let sent = 0; sent < largeFile.size; sent += 1024 * 1024) {
      const piece = new Uint8Array(await largeFile.slice(sent, sent + 1024 * 1024).arrayBuffer())
      await loomDesk.invoke('bare', (piece as unknown as { toBase64(): string }).toBase64()).catch(() => {})
    }
    return performance.now() - start
  })
}

function makeFile(size: number): void {
  const line = new TextEncoder().encode('2027-01-01T12:00:00Z info The server has answered a request\n')
  const content = new Uint8Array(size)
  // The last line is cut to the room that is left, as `set` throws when it would write past the
  // end. Lines of 60 bytes leave 20 bytes for it here.
  for (let at = 0; at < size; at += line.length) content.set(line.subarray(0, size - at), at)
  globalThis.largeFile = new File([content], 'server.log')
}

/** Notes of each typed key how long it takes until it is drawn. */
function watchKeys(): void {
  globalThis.keyTimes = []
  addEventListener('input', ({ timeStamp }) => {
    // The frame callback runs just before the page is drawn, and the timeout inside it runs after
    // that. Both times count from the page's time origin, so they can be subtracted.
    requestAnimationFrame(() => setTimeout(() => keyTimes.push(performance.now() - timeStamp)))
  })
}
