/*
 * Checks the terminals of a session in the real window, with a clock in the shell as the sign of
 * life. The first test reads the clock before and after leaving the session and loading the page
 * again, and compares process numbers to tell a living shell from an ended one. The second finds
 * out where a right click may bring the browser's own menu and where the application has to step
 * in. Both need a session with an answer on the page before they open a terminal.
 */
import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { processExists } from '@loomdesk/engine-shared/storage'
import type { Locator } from 'playwright-core'
import { expect, onTestFinished, test, vi } from 'vitest'
import { Computer } from '../support/application.ts'
import { hasFocus } from '../support/hasFocus.ts'
import { startModelServer } from '../support/modelServer/index.ts'
import { ask } from './ask.ts'
import { connectModels } from './connectModels.ts'

test.skipIf(process.platform === 'win32')(
  'what a person starts in a terminal goes on while they look elsewhere or load the page again, until the agent is stopped',
  async () => {
    // Fixes the shell before the application starts, so that the prompt and the syntax of the
    // clock are known.
    vi.stubEnv('SHELL', '/bin/sh')
    onTestFinished(() => void vi.unstubAllEnvs())
    const server = await startModelServer()
    onTestFinished(() => server.close())
    // The agent of "work" never finishes, so it is still running when it is to be stopped. That of
    // "rest" is done after one answer.
    server.play({ work: [['I work.', { wait: Infinity }]], rest: ['I rest.'] })
    const computer = new Computer()
    const projectPath = join(computer.folder, 'shop')
    mkdirSync(projectPath)
    const application = await computer.start()
    const page = application.page!
    await connectModels(application, server.url)
    for (const text of ['Rest', 'Work']) {
      const { id: sessionId } = await ask(application, 'session:create', { projectPath, environmentId: 'local' })
      await ask(application, 'session:send', { sessionId, text })
    }
    const sessions = page.getByRole('navigation')
    const screen = page.locator('.xterm-rows')
    const field = page.getByRole('textbox', { name: 'Message' })
    /** The newest one. On a busy machine, the first are out of sight before anybody has looked. */
    const readTick = async () => Number(/.*tick (\d+)\./s.exec((await screen.textContent()) ?? '')?.[1])
    /** Starts a clock and answers its process. */
    const startClock = async (file: string) => {
      // Typing waits for the prompt, which ends in "$", or in "#" for root.
      await expect.poll(() => screen.textContent()).toMatch(/[#$] *$/)
      // "$$" is the process number of the shell itself. The full stop after the number matters:
      // readTick accepts "tick 12." but not a half-printed "tick 1", and the typed command does
      // not match because it has "$i" in place of digits.
      await page.keyboard.type(`echo $$ > ${file}; i=0; while sleep 0.1; do i=$((i + 1)); echo "tick $i."; done\r`)
      // Until a tick is visible, readTick gives NaN, which is not greater than 1, so the polling
      // goes on. By then the file with the process number has been written too.
      await expect.poll(readTick).toBeGreaterThan(1)
      return Number(readFileSync(join(projectPath, file), 'utf8'))
    }

    await sessions.getByText('Work', { exact: true }).click()
    await page.getByText('I work.').waitFor()
    await page.keyboard.press('Control+Shift+T')
    const first = await startClock('first')
    const seen = await readTick()
    // It leads out as well, and the other keys of the window are the shell's.
    await page.keyboard.press('Control+Shift+T')
    await expect.poll(() => hasFocus(field)).toBe(true)

    await sessions.getByText('Rest', { exact: true }).click()
    await page.getByText('I rest.').waitFor()
    // The other session shows no terminal, so the clock now runs unseen.
    expect(await screen.count()).toBe(0)
    await page.keyboard.press('Control+,')
    await page.getByRole('heading', { name: 'General' }).waitFor()
    await page.getByRole('button', { name: 'Back' }).first().click()
    await sessions.getByText('Work', { exact: true }).click()
    // With 3 seen before, this needs a tick of 9 or more, so the clock must have moved on since
    // then.
    await expect.poll(readTick).toBeGreaterThan(seen + 5)

    await page.getByRole('button', { name: 'Stop, and close the terminals' }).click()
    await screen.getByText('[process exited').waitFor()
    // Polled, because the process may outlast the message on the screen for a moment.
    await expect.poll(() => processExists(first)).toBe(false)

    await page.getByRole('button', { name: 'New terminal' }).click()
    const second = await startClock('second')
    const beforeReload = await readTick()
    await page.reload()
    await page.getByText('I work.').waitFor()
    await page.keyboard.press('Control+Shift+T')
    await expect.poll(readTick).toBeGreaterThan(beforeReload + 5)
    // The number was noted before the page was loaded again, so this is the same shell and not a
    // new one in its place.
    expect(processExists(second)).toBe(true)
  },
)

test.skipIf(process.platform === 'win32')(
  'a right click copies and pastes in terminals, fields and selected text, and offers nothing elsewhere',
  async () => {
    const server = await startModelServer()
    onTestFinished(() => server.close())
    server.play(['I rest.'])
    const computer = new Computer()
    const application = await computer.start()
    const page = application.page!
    await connectModels(application, server.url)
    const session = { projectPath: computer.folder, environmentId: 'local' } as const
    const { id: sessionId } = await ask(application, 'session:create', session)
    await ask(application, 'session:send', { sessionId, text: 'Rest' })
    await page.getByRole('navigation').getByText('Rest', { exact: true }).click()
    const answer = page.getByText('I rest.')
    await answer.waitFor()
    await page.keyboard.press('Control+Shift+T')
    const screen = page.locator('.xterm-screen')
    await screen.waitFor()

    // Answers whether the browser's own menu would come up for a right click at that place. The
    // listener runs in the capture phase, before the handlers of the page, so the timeout puts off
    // the look at defaultPrevented until they are through. The evaluation is not awaited before
    // the click, since only the click can resolve it.
    const bringsMenu = async (place: Locator) => {
      const isShown = page.evaluate(
        () =>
          new Promise<boolean>((resolve) =>
            addEventListener('contextmenu', (event) => setTimeout(() => resolve(!event.defaultPrevented)), {
              capture: true,
              once: true,
            }),
          ),
      )
      await place.click({ button: 'right' })
      return isShown
    }
    // Plain text and buttons get no menu of the browser, while the terminal and the message field
    // keep it.
    expect(await bringsMenu(answer)).toBe(false)
    expect(await bringsMenu(screen)).toBe(true)
    expect(await bringsMenu(page.getByRole('textbox', { name: 'Message' }))).toBe(true)
    expect(await bringsMenu(page.getByRole('button', { name: 'New terminal' }))).toBe(false)

    // That of the browser would print marked text, or send it to a search engine.
    await answer.selectText()
    // Still false, although a menu does appear: it is drawn by the application, and its Copy is
    // pressed next.
    expect(await bringsMenu(answer)).toBe(false)
    await page.getByRole('menuitem', { name: 'Copy' }).click()
    const message = page.getByRole('textbox', { name: 'Message' })
    await message.click()
    // Pasting into the empty message field shows what really got to the clipboard.
    await page.keyboard.press('Control+V')
    await expect.poll(() => message.inputValue()).toBe('I rest.')
  },
)
