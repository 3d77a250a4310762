import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import { startModelServer } from '../test/support/modelServer/index.ts'
import { buildWhenStale } from '../tools/build.ts'
import { Desktop } from './desktop.ts'
import { type Measurement, median } from './measure.ts'
import { UnwatchedPage } from './unwatchedPage.ts'

const KEYS = 40
const SCROLL_MS = 4000

declare global {
  /** On the application's page: how many pictures it has drawn, and who waits for the next. */
  var drawn: number
  var onDrawn: (() => void) | undefined
  var pressed: Promise<number>
}

export const title = 'The built-in browser, in a window of 1280 × 820'

/** Types into a web page, lets it scroll, and types a message meanwhile. */
export async function bench(): Promise<Measurement[]> {
  buildWhenStale()
  await using server = await startModelServer()
  const site = createServer((_, response) => response.setHeader('content-type', 'text/html').end(webPage))
  await once(site.listen(0, '127.0.0.1'), 'listening')
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
  const desktop = new Desktop()
  try {
    await desktop.furnish({ sessions: 1, providers: 1, modelServer: server.url, messages: [] })
    const { page: watched, devToolsUrl } = await desktop.start()
    await watched.getByRole('navigation').getByText('Session 0', { exact: true }).click()
    await watched.keyboard.press('Control+Shift+B')
    await watched.getByRole('textbox', { name: 'Address' }).fill(url)
    await watched.keyboard.press('Enter')
    await watched.getByRole('button', { name: 'A web page', exact: true }).waitFor()
    await watched.locator('canvas').click()
    await watched.context().browser()!.close()

    const page = await UnwatchedPage.connect(devToolsUrl)
    await page.evaluate(countPictures)
    await page.evaluate(focus, 'Message')
    const atRest = { name: 'one while the page rests', value: median(await measureKeys(page, false)) }
    await page.evaluate(focus, 'Web page')
    const keys = await measureKeys(page, true)
    // The page begins to scroll with this key.
    await page.press('s')
    await sleep(500)
    const before = await page.evaluate(() => drawn)
    await sleep(SCROLL_MS)
    const pictures = (await page.evaluate(() => drawn)) - before
    await page.evaluate(focus, 'Message')
    const typed = await measureKeys(page, false)
    page.close()
    return [
      { name: 'a key until the picture of its effect', value: median(keys), unit: 'ms', goal: { under: 50 } },
      {
        name: 'from one picture to the next while the page scrolls',
        value: SCROLL_MS / pictures,
        unit: 'ms',
        goal: { under: 20 },
      },
      {
        name: 'a key in the message meanwhile',
        value: median(typed),
        unit: 'ms',
        baseline: atRest,
        goal: { under: 20 },
      },
    ]
  } finally {
    await desktop.remove()
    site.close()
    site.closeAllConnections()
  }
}

/** Answers the milliseconds from each key until the window shows the next picture, of the web page or of its own. */
async function measureKeys(page: UnwatchedPage, ofWebPage: boolean): Promise<number[]> {
  const times: number[] = []
  for (let count = 0; count < KEYS; count++) {
    await page.evaluate((waitsForPicture) => {
      globalThis.pressed = new Promise((resolve) => {
        const press = async ({ timeStamp }: Event) => {
          if (waitsForPicture) await new Promise<void>((next) => (globalThis.onDrawn = next))
          requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - timeStamp)))
        }
        addEventListener('keydown', press, { once: true, capture: true })
      })
    }, ofWebPage)
    await page.press('a')
    times.push(await page.evaluate(() => pressed))
    // Keys that keep step with the pictures would always wait equally long.
    await sleep(60 + Math.random() * 30)
  }
  return times
}

/** Runs on the application's page, as does the next. */
function focus(label: string): void {
  document.querySelector<HTMLElement>(`textarea[aria-label="${label}"]`)!.focus()
}

function countPictures(): void {
  const { prototype } = CanvasRenderingContext2D
  // oxlint-disable-next-line typescript/unbound-method -- called with its own context below
  const draw = prototype.drawImage as (...parameters: unknown[]) => void
  globalThis.drawn = 0
  prototype.drawImage = function (...parameters: unknown[]) {
    draw.apply(this, parameters)
    globalThis.drawn++
    globalThis.onDrawn?.()
  }
}

const webPage = `<!doctype html><title>A web page</title><body style="font: 15px/24px sans-serif">
${'<p>A line of text that a person reads, with <a href="#">a link</a> in it.</p>'.repeat(200)}<script>
const scroll = () => { scrollTo(0, performance.now() / 4 % 3000); requestAnimationFrame(scroll) }
let isLight = false
onkeydown = ({ key }) => {
  document.body.style.background = (isLight = !isLight) ? 'beige' : 'white'
  if (key === 's') scroll()
}</script>`
