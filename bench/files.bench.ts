/*
 * Starts the real application with a project that holds one large file, and times how long a click
 * on the file's name takes to show text. The same text in a bare editor, built here and put into
 * the same page, is the baseline. Both are opened by timeToText, in turns, so that they share the
 * window, the press and the way of measuring.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import type { TestContext } from 'vitest'
import { build, type Rolldown } from 'vite'
import { ask } from '../test/app/ask.ts'
import { Computer } from '../test/support/application.ts'
import { startModelServer } from '../test/support/modelServer/index.ts'
import { buildWhenStale } from '../tools/build.ts'
import type * as bareEditor from './bareEditor.ts'
import { type Measurement, median } from './measure.ts'
import { timeFromInput } from './timeFromInput.ts'

const ROUNDS = 9
const LINES = 50_000
/** For how long people hold a button. What a press begins is on its way by then. */
const PRESS_MS = 80

declare global {
  /** On the page. */
  var bare: typeof bareEditor
  var opened: [Promise<number>]
}

export const title = 'A file of 50,000 lines'

/** What people feel who look into a large file. */
export async function bench(): Promise<Measurement[]> {
  buildWhenStale()
  await using server = await startModelServer()
  await using closing = new AsyncDisposableStack()
  // Computer expects the context of a test and registers its cleanup there. The stack collects
  // these callbacks and runs them when bench ends, the latest first. It is declared after the
  // server, so the application closes before the server does.
  const computer = new Computer({
    onTestFinished: (end) => closing.defer(async () => end({ task: {} } as TestContext)),
  })
  const projectPath = join(computer.folder, 'shop')
  mkdirSync(projectPath)
  const text = Array.from({ length: LINES }, (_, line) => `export const value${line} = compute(${line}, 'a text')`)
  writeFileSync(join(projectPath, 'large.ts'), text.join('\n'))

  const application = await computer.start()
  const page = application.page!
  await ask(application, 'provider:upsert', { type: 'openai-compatible', name: 'Mine', baseUrl: server.url })
  // The models of the new provider arrive later than the answer to the upsert, and the session is
  // created only once there is one.
  while ((await ask(application, 'provider:modelOptions')).length === 0) await sleep(50)
  await ask(application, 'session:create', { projectPath, environmentId: 'local' })
  await page.getByRole('textbox', { name: 'Message' }).waitFor()
  await page.getByRole('button', { name: 'Show the panel' }).click()
  await page.getByRole('tab', { name: 'Code' }).click()
  await page.getByRole('radio', { name: 'Files' }).click()
  await page.evaluate(await buildBareEditor())

  // The text travels to the page once and before the first press, so its transfer is in no
  // measured time.
  await page.evaluate((shown) => bare.offerBareEditor(shown), text.join('\n'))

  const opened: number[] = []
  const bareOpened: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    bareOpened.push(await timeToText(page, 'Bare editor'))
    await page.evaluate(() => bare.removeBareEditor())
    opened.push(await timeToText(page, 'large.ts'))
    // The rest comes after the first picture, and must not hold up the next one.
    await page.locator('.cm-content:not([aria-readonly=true])').waitFor()
    await page.keyboard.press('Control+W')
  }
  return [
    {
      name: 'from a click on its name until it can be read',
      value: median(opened),
      unit: 'ms',
      baseline: { name: 'the bare editor', value: median(bareOpened) },
      goal: { underTimes: 1.5 },
    },
  ]
}

/** Presses a button. Answers the milliseconds until the first lines of a text are in a picture. */
async function timeToText(page: Page, name: string): Promise<number> {
  const button = page.getByRole('button', { name })
  await button.waitFor()
  // Leaves the page half a second to finish what the round before has begun.
  await sleep(500)
  // The function is sent as source text, so timeFromInput must not use imports or variables from
  // outside its own body. It has to listen before the click comes.
  await page.evaluate(
    // In a list, because the page's answer would be waited for.
    `globalThis.opened = [(${String(timeFromInput)})('click', () => document.querySelector('.cm-line'))]`,
  )
  // The browser sends its click event on release, which is 80 ms after the press.
  await button.click({ delay: PRESS_MS })
  const [duration] = await page.evaluate(() => Promise.all(opened))
  return duration
}

async function buildBareEditor(): Promise<string> {
  const entry = join(import.meta.dirname, 'bareEditor.ts')
  // The project's own Vite config is left out and nothing is written to disk. The single format
  // iife yields one script that declares bare.
  const built = await build({
    configFile: false,
    logLevel: 'error',
    build: { write: false, lib: { entry, formats: ['iife'], name: 'bare' } },
  })
  const [{ output }] = built as [Rolldown.RolldownOutput]
  // The assignment puts bare on the global object, where later evaluate calls find it even if the
  // script's own variable stays local.
  return `${output[0].code}; globalThis.bare = bare`
}
