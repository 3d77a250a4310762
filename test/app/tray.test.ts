/*
 * Starts the application on Linux against a pretended desktop with a panel, and shows that work
 * outlives the window. Two gates, the promise `closed` and the file of the same name, hold an
 * agent and a terminal command until the window has gone, so what they do next happens with no
 * page open. The test then comes back by a notification, by links given to new launches and by a
 * launch after the session bus has ended. Last, a fresh start goes straight to a linked session.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { PretendDesktop } from '@loomdesk/desktop-shell/pretendDesktop'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test, vi } from 'vitest'
import { Computer } from '../support/application.ts'
import { startModelServer } from '../support/modelServer/index.ts'
import { ask } from './ask.ts'
import { connectModels } from './connectModels.ts'

test.runIf(process.platform === 'linux')(
  'agents and terminals go on without a window; notifications, links and launches bring it back where they lead',
  async () => {
    vi.stubEnv('SHELL', '/bin/sh')
    onTestFinished(() => void vi.unstubAllEnvs())
    const server = await startModelServer()
    onTestFinished(() => server.close())
    const closed = Promise.withResolvers<void>()
    const questions = [{ question: 'Which colour?', options: ['A', 'B'] }]
    const long = Array.from({ length: 60 }, (_, index) => `Line ${index}`).join('\n\n')
    // The turn of Order waits for `closed` before it asks its question, and goes on to `Ordered`
    // once that has an answer.
    server.play({
      order: [[{ wait: closed.promise }, { call: 'ask_questions', input: { questions } }], 'Ordered'],
      rest: [`I rest.\n\n${long}`],
      sleep: ['I sleep.'],
    })
    const computer = new Computer()
    const desktop = await PretendDesktop.start(computer.folder)
    onTestFinished(() => desktop.end())
    desktop.openPanel()
    computer.sessionBus = desktop.address
    const projectPath = join(computer.folder, 'shop')
    mkdirSync(projectPath)

    const application = await computer.start()
    await desktop.seeIcon()
    expect(await desktop.readMenu()).toContain('(Pause all automations)')
    await connectModels(application, server.url)
    const begin = async (text: string) => {
      const { id: sessionId } = await ask(application, 'session:create', { projectPath, environmentId: 'local' })
      await ask(application, 'session:send', { sessionId, text })
      return sessionId
    }
    const rest = await begin('Rest')
    const order = await begin('Order')
    let page = application.page!
    await page.getByRole('navigation').getByText('Order', { exact: true }).click()
    await page.keyboard.press('Control+Shift+T')
    // Reads `page` anew at each call, so it also serves the window that is opened later.
    const screen = () => page.locator('.xterm-rows')
    await expect.poll(() => screen().textContent()).toMatch(/[#$] *$/)
    // Prints nothing until the file exists, then counts to 200000 and makes `logged` last, so that
    // file proves the whole output was written while no window was there.
    await page.keyboard.type('until [ -e closed ]; do sleep 0.1; done; seq 200000; touch logged\r')

    await page.close()
    await expect.poll(() => desktop.notifications.map(({ title }) => title)).toEqual(['LoomDesk is still running'])
    writeFileSync(join(projectPath, 'closed'), '')
    await expect.poll(() => existsSync(join(projectPath, 'logged'))).toBe(true)
    closed.resolve()
    await expect.poll(() => desktop.notifications[1]?.title).toBe('Session still waiting')

    desktop.press(desktop.notifications[1]!)
    page = await application.connect()
    await page.getByRole('region', { name: 'Which colour?' }).waitFor()
    await page.keyboard.press('Control+Shift+T')
    await expect.poll(() => screen().textContent()).toContain('200000')

    const launch = async (...links: string[]) => {
      const next = computer.launch(...links)
      expect(await next.ended()).toBe(0)
    }
    const selected = (from: Page = page) => new URL(from.url()).hash
    // After two links in one launch, and then a link to a session that does not exist, Order has
    // to be selected still.
    await launch(`loomdesk://session/${rest}`, `loomdesk://session/${rest}`)
    await launch('loomdesk://session/gone')
    expect(selected()).toBe(`#session=${order}`)
    const { messages } = await ask(application, 'session:snapshot', { sessionId: rest })
    const prompt = page.getByRole('article', { name: /: user$/ })
    // A prompt that is missing, or not found within a second, counts as -1 and so as out of sight,
    // as does one scrolled above the top edge.
    const isPromptInSight = async () => ((await prompt.boundingBox({ timeout: 1000 }).catch(() => null))?.y ?? -1) > 0
    const toPrompt = `loomdesk://session/${rest}?message=${messages[0]!.id}`
    await launch(toPrompt)
    await expect.poll(() => selected()).toBe(`#session=${rest}`)
    await expect.poll(isPromptInSight).toBe(true)
    await page.getByRole('button', { name: 'Jump to the end' }).click()
    await expect.poll(isPromptInSight).toBe(false)
    // The session is selected already this time, so the same link has to scroll to the message
    // without any change of selection.
    await launch(toPrompt)
    await expect.poll(isPromptInSight).toBe(true)

    // The bus dies, and with it the icon. The next launch is a way back all the same.
    await page.close()
    // Asks for the message twice, once for each closing, so the bus ends only after the second
    // closing has been handled.
    await expect.poll(() => application.output).toMatch(/(works on without its window[^]*){2}/)
    desktop.end()
    await launch(`loomdesk://session/${order}`)
    page = await application.connect()
    await page.getByRole('region', { name: 'Which colour?' }).getByRole('button', { name: 'B' }).click()
    await page.getByText('Ordered').waitFor()
    // With the icon gone, closing the window ends the application, where the two closings before
    // left it running.
    await page.close()
    expect(await application.ended()).toBe(0)

    const again = await computer.start(`loomdesk://session/${rest}`)
    await again.page!.getByText('I rest.').waitFor()
    expect(selected(again.page)).toBe(`#session=${rest}`)
  },
)
