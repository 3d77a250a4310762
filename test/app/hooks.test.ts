/*
 * Follows a project's hook through the window: a notice appears, the dialog shows the text, a yes
 * lets it run, and a later change asks anew. The files that the hook would touch tell whether it
 * ran.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { Computer } from '../support/application.ts'
import { startModelServer } from '../support/modelServer/index.ts'
import { ask } from './ask.ts'
import { connectModels } from './connectModels.ts'

test('what a project wants to run is shown as it is, and runs once the person has said yes', async () => {
  const server = await startModelServer()
  onTestFinished(() => server.close())
  const computer = new Computer()
  const projectPath = join(computer.folder, 'shop')
  const hook = join(projectPath, '.tarvo', 'hooks', 'prompt_submit.sh')
  mkdirSync(join(hook, '..'), { recursive: true })
  // U+202E turns the direction of the text after it, so a plain display would show “Good work”.
  // The dialog has to spell the character out.
  writeFileSync(hook, 'touch ran # \u202ekrow dooG')
  server.play(Array.from({ length: 9 }, () => 'Fine.'))
  const application = await computer.start()
  await connectModels(application, server.url)
  await ask(application, 'session:create', { projectPath, environmentId: 'local' })
  const page = application.page!
  await page.reload()

  const line = page.getByText('This project brings a hook. It waits for your yes.')
  await line.waitFor()
  // The second click of the pair must not count as a yes, which the missing file proves below.
  await page.getByRole('button', { name: 'Look at it' }).dblclick()
  const dialog = page.getByRole('dialog')
  await dialog.getByText(String.raw`touch ran # \u{202e}krow dooG`).waitFor()
  expect(existsSync(join(projectPath, 'ran'))).toBe(false)
  await dialog.getByRole('button', { name: 'Let it run' }).click()
  await line.waitFor({ state: 'detached' })
  await page.getByRole('textbox', { name: 'Message' }).fill('Go')
  await page.keyboard.press('Enter')
  await vi.waitUntil(() => existsSync(join(projectPath, 'ran')), 60_000)

  // The yes was for the former text. With other content the hook has to wait again.
  writeFileSync(hook, 'touch other')
  await page.getByRole('textbox', { name: 'Message' }).fill('Go on')
  await page.keyboard.press('Enter')
  await line.waitFor()
  await page.getByRole('button', { name: 'Not now' }).click()
  await line.waitFor({ state: 'detached' })
  await page.reload()
  // An absent line proves something only once the reloaded page shows the conversation, because
  // isVisible doesn't wait.
  await page.getByText('Go on').first().waitFor()
  expect(await line.isVisible()).toBe(false)
  expect(existsSync(join(projectPath, 'other'))).toBe(false)
})
