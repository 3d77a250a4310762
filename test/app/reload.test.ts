/*
 * Checks that a page loaded in the middle of a turn shows the same open questions and waiting
 * message as before. The scripted turn asks three questions and, once they are answered, says one
 * word and then hangs, so it stays open until Stop is pressed. One question is answered by a call
 * from outside the page, the other two by clicks after the reload. The search and the return of
 * the waiting message are checked last, in the same conversation.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { Computer } from '../support/application.ts'
import { hasFocus } from '../support/hasFocus.ts'
import { startModelServer } from '../support/modelServer/index.ts'
import { ask } from './ask.ts'
import { connectModels } from './connectModels.ts'

test('a page that is loaded again shows the turn as it stands, finds its words, and hears of answers given elsewhere', async () => {
  const server = await startModelServer()
  onTestFinished(() => server.close())
  const questions = ['Which colour?', 'Which size?', 'Which day?'].map((question) => ({
    question,
    options: ['A', 'B'],
  }))
  // Each inner list is one answer of the model. The second comes when the questions are resolved,
  // and with its endless wait it never finishes.
  server.play({
    order: [
      ['I ask.', { call: 'ask_questions', input: { questions } }],
      ['Ordered', { wait: Infinity }],
    ],
  })
  const computer = new Computer()
  const projectPath = join(computer.folder, 'shop')
  mkdirSync(projectPath)
  const application = await computer.start()
  await connectModels(application, server.url)
  const { id: sessionId } = await ask(application, 'session:create', { projectPath, environmentId: 'local' })
  const page = application.page!
  await page.reload()

  const field = page.getByRole('textbox', { name: 'Message' })
  const send = async (text: string, keys: string) => {
    await field.fill(text)
    await page.keyboard.press(keys)
  }
  const cards = page.getByRole('region', { name: /^Which/ })
  await send('Order', 'Enter')
  await page.getByRole('region', { name: 'Which day?' }).waitFor()
  // The turn is still open, so this message waits instead of being sent.
  await send('Then pay', 'Control+Enter')
  await page.getByText('Then pay').waitFor()

  const { active } = await ask(application, 'session:snapshot', { sessionId })
  // Answers “Which size?”, the second of three, so two cards are left in the page.
  await ask(application, 'question:resolve', { sessionId, questionId: active.questions[1]!.questionId, answer: 'A' })
  await expect.poll(() => cards.count()).toBe(2)

  await page.reload()
  await expect.poll(() => cards.count()).toBe(2)
  await page.getByText('Then pay').waitFor()
  const prompts = page.getByRole('article', { name: /: user$/ })
  // The waiting message is in sight, but does not count among the prompts yet.
  expect(await prompts.allTextContents()).toEqual(['Order'])

  for (const name of ['Which colour?', 'Which day?']) {
    await page.getByRole('region', { name }).getByRole('button', { name: 'B' }).click()
  }
  await page.getByText('Ordered').waitFor()

  await field.focus()
  await page.keyboard.press('Control+f')
  // Case does not matter to the search. The prompt “Order” is no match, as it lacks the last two
  // letters, hence 1 of 1.
  await page.keyboard.type('ordered')
  await page.getByRole('button', { name: '1 of 1' }).waitFor()
  await page.getByRole('searchbox').fill('i ask')
  // It stands among the work, which opens for it.
  await page.getByText('I ask.', { exact: true }).waitFor()
  await page.keyboard.press('Escape')
  // Closing the search gives the focus back to the field that had it before.
  await expect.poll(() => hasFocus(field)).toBe(true)

  await page.getByRole('button', { name: 'Stop', exact: true }).click()
  // The message was never sent, so stopping the turn puts its text back into the field.
  await expect.poll(() => field.inputValue()).toBe('Then pay')
})
