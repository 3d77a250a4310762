/*
 * Measures the terminal in the real window while a long answer streams into the conversation
 * beside it. Single letters are timed until their echo is drawn, then 10 MB of output until its
 * last line is on the screen. `timeUntilDrawn` does the timing inside the page, and `readBare`
 * runs the same command without a window for comparison.
 */
import { spawn } from '@lydell/node-pty'
import type { Page } from 'playwright-core'
import { startModelServer } from '../test/support/modelServer/index.ts'
import { buildWhenStale } from '../tools/build.ts'
import { Desktop } from './desktop.ts'
import { type Measurement, median } from './measure.ts'

/**
 * The odd quotes print `The end.`, while the typed command itself reads `The "end.`. The echo of
 * the command can thus not be taken for the end of its output.
 */
const FLOOD = `yes "A line of a build that says a lot about little." | head -c 10000000; echo "The "end.`
const ROUNDS = 5

export const title = 'The terminal, beside an agent at work'

/** Types and floods a terminal while an answer streams in next to it. */
export async function bench(): Promise<Measurement[]> {
  buildWhenStale()
  await using server = await startModelServer({ pace: 20 })
  // The text has 300,000 characters, 15 in each repetition, so that it goes on while the terminal
  // is measured.
  server.play({ '*': ['A long answer. '.repeat(20_000)] })
  const desktop = new Desktop()
  try {
    await desktop.furnish({ sessions: 1, providers: 1, modelServer: server.url, messages: [] })
    const { page, close } = await desktop.start()
    await page.getByRole('navigation').getByText('Session 0', { exact: true }).click()
    await page.getByRole('textbox', { name: 'Message' }).fill('Talk')
    await page.keyboard.press('Enter')
    await page.getByText('A long answer.').first().waitFor()
    await page.keyboard.press('Control+Shift+T')
    // A line that ends in `#` or `$` is the shell's prompt. Keys pressed earlier would be timed
    // against a shell that is still starting.
    await page
      .locator('.xterm-rows')
      .getByText(/[#$] *$/)
      .first()
      .waitFor()

    const keys: number[] = []
    for (const key of 'abcdefghijklmnopqrstuvwxyz') keys.push(await timeUntilDrawn(page, key, key))
    // Empties the input line, or the 26 letters would become part of the first command.
    await page.keyboard.press('Control+U')
    const floods: number[] = []
    const bare: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      // `clear` takes the `The end.` of the round before off the screen, where it could pass for
      // the new one. Typing is not timed, as the clock starts with Enter.
      await page.keyboard.type(`clear; ${FLOOD}`)
      floods.push(await timeUntilDrawn(page, 'Enter', 'The end.'))
      bare.push(await readBare())
    }
    await close()
    return [
      { name: 'a typed key until its echo is drawn', value: median(keys), unit: 'ms', goal: { under: 30 } },
      {
        name: '10 MB of output until they are drawn',
        value: median(floods),
        unit: 'ms',
        baseline: { name: 'reading them from a bare pseudo-terminal', value: median(bare) },
        goal: { underTimes: 5 },
      },
    ]
  } finally {
    await desktop.remove()
  }
}

/** Answers the milliseconds from the key to the picture in which the terminal's last lines end with the text. */
async function timeUntilDrawn(page: Page, key: string, text: string): Promise<number> {
  // Not awaited here: the page has to be listening before the key is pressed, and the 50 ms below
  // give it time for that.
  const drawn = page.evaluate(async (wanted) => {
    // In the capture phase the event arrives before the terminal handles it. Its `timeStamp` runs
    // on the same clock as `performance.now()`.
    const { timeStamp } = await new Promise<Event>((press) =>
      addEventListener('keydown', press, { once: true, capture: true }),
    )
    // oxlint-disable-next-line unicorn/consistent-function-scoping -- only this function reaches the page
    const readScreen = () => document.querySelector('.xterm-rows')?.textContent.trimEnd() ?? ''
    // A letter may already stand in the prompt, so the text alone proves nothing. The screen must
    // also differ from what it was at the key press.
    const before = readScreen()
    // The callback comes before the frame is painted, and the timeout inside it runs afterwards,
    // so the picture is finished when the screen is read.
    do await new Promise((picture) => requestAnimationFrame(() => setTimeout(picture)))
    while (readScreen() === before || !readScreen().includes(wanted))
    return performance.now() - timeStamp
  }, text)
  await page.waitForTimeout(50)
  await page.keyboard.press(key)
  return drawn
}

/**
 * The time includes the start of the shell and runs until it exits. The output is received and
 * dropped, so no drawing is in it.
 */
async function readBare(): Promise<number> {
  const started = performance.now()
  const terminal = spawn('/bin/sh', ['-c', FLOOD], { cols: 80, rows: 24 })
  terminal.onData(() => {})
  await new Promise((end) => terminal.onExit(end))
  return performance.now() - started
}
