/*
 * Follows one person through the editor while agents and other programs change the same files.
 * First come files of the project, where an agent's change meets unsaved words, then documents
 * that are saved elsewhere, renamed and created, and at last a closed tab and a restart. Each part
 * starts from the text that the one before has left, both in the editor and on the disk. The
 * scripted agents replace exact texts, so their order matters too.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { Computer } from '../support/application.ts'
import { hasFocus } from '../support/hasFocus.ts'
import { startModelServer } from '../support/modelServer/index.ts'
import { createShop } from '../support/shop.ts'
import { ask } from './ask.ts'
import { connectModels } from './connectModels.ts'

test('what a person writes in a file outlives the agent that changes it, the closed tab and the closed window', async () => {
  const server = await startModelServer()
  onTestFinished(() => server.close())
  // The second change finds its text only if "percent: 7" is on the disk, as the first has left
  // it.
  server.play({ 'more discount': change('percent: 5', 'percent: 7'), 'even more': change('percent: 7', 'percent: 9') })
  const computer = new Computer()
  const shop = join(computer.folder, 'corner-shop')
  createShop(shop)
  const git = (...args: string[]) => execFileSync('git', args, { cwd: shop, encoding: 'utf8' })
  // Starts with a byte order mark and ends its lines in the manner of Windows. The editor has to
  // keep both when it saves.
  writeFileSync(join(shop, 'prices.txt'), '\uFEFFbread 200\r\nmilk 100\r\neggs 300\r\n')
  // A document that is none of git's.
  const drafts = join(shop, 'docs/drafts')
  const hours = join(drafts, 'hours.md')
  mkdirSync(drafts, { recursive: true })
  writeFileSync(hours, 'Open at seven.\n')
  writeFileSync(join(shop, '.gitignore'), 'drafts\n')
  // Git is not to convert the line endings, or it could hide that the editor has changed them.
  // Adding the files gives the later `git diff` something to compare with.
  git('config', 'core.autocrlf', 'false')
  git('add', '.')

  const first = await computer.start()
  const page = first.page!
  await connectModels(first, server.url)
  const session = { projectPath: shop, environmentId: 'local', mode: 'yolo', title: 'Prices' } as const
  const { id: sessionId } = await ask(first, 'session:create', session)
  await page.getByRole('navigation').getByText('Prices').click()
  const onDisk = () => readFileSync(join(shop, 'src/discount.js'), 'utf8')

  // One word in a file that another system has written.
  await goToFile(page, 'prices')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.type('sour')
  await page.keyboard.press('Control+S')
  // One line out and one line in. Had the line endings been lost, all three lines would count, and
  // without the byte order mark the first would count as well.
  await expect.poll(() => git('diff', '--numstat')).toBe('1\t1\tprices.txt\n')

  // An agent changes what the person is writing in.
  await goToFile(page, 'discount')
  const editor = page.getByRole('textbox', { name: 'src/discount.js' })
  /** Answers the bar below the text, which gives the cursor back to it. */
  const answer = async (name: string) => {
    await page.getByRole('button', { name }).click()
    await expect.poll(() => hasFocus(editor)).toBe(true)
  }
  await page.keyboard.type('// Mine. ')
  await ask(first, 'session:send', { sessionId, text: 'More discount' })
  await expect.poll(onDisk).toContain('percent: 7')
  await page.keyboard.press('Control+S')
  await page.getByText('This file has changed on the disk').waitFor()
  // Saving has asked first and has written nothing over the agent's work.
  expect(onDisk()).not.toContain('Mine')
  await answer('Take what is on the disk')
  // The text starts with the code again, has no "Mine" behind it and shows the agent's number.
  await expect.poll(() => editor.textContent()).toMatch(/^const(?!.*Mine).*percent: 7/)
  // Taking the text from the disk is a step that can be undone, so the person's own words are not
  // gone. Doing it again returns to what is on the disk, for the next part.
  await page.keyboard.press('Control+Z')
  await expect.poll(() => editor.textContent()).toContain('Mine')
  await page.keyboard.press('Control+Y')

  await page.keyboard.type('// Mine again. ')
  await ask(first, 'session:send', { sessionId, text: 'Even more' })
  await expect.poll(onDisk).toContain('percent: 9')
  await page.keyboard.press('Control+S')
  await answer('Save mine')
  // The person's text was written when the number was 7, so saving it replaces the agent's 9.
  await expect.poll(onDisk).toMatch(/Mine again(.|\n)*percent: 7/)
  await page.keyboard.press('Control+Z')
  // Undoing now shows the version that was replaced, so that one can be had back as well.
  await expect.poll(() => editor.textContent()).toContain('percent: 9')
  await page.keyboard.press('Control+Y')

  // Documents follow their files, and what a person has written beside somebody else can be saved elsewhere.
  const sidebar = page.getByRole('navigation', { name: 'Sessions' })
  for (const name of ['Documents', 'drafts', 'hours.md']) {
    await sidebar.getByRole('button', { name, exact: true }).click()
  }
  await page.getByText('Open at seven.').waitFor()
  // Nobody is editing the document yet, so the new text simply appears.
  writeFileSync(hours, 'Open at eight.\n')
  await page.getByText('Open at eight.').waitFor()
  await page.getByRole('button', { name: 'Edit', exact: true }).click()
  await expect.poll(() => hasFocus(page.getByRole('textbox', { name: 'drafts/hours.md' }))).toBe(true)
  await page.keyboard.type('Mine: ')
  // This time there are unsaved words, so the file and the editor now differ and saving has to
  // ask.
  writeFileSync(hours, 'Open at nine.\n')
  await page.keyboard.press('Control+S')
  await page.getByRole('button', { name: 'Save mine as…' }).click()
  await page.getByRole('dialog').getByRole('textbox').fill('drafts/mine.md')
  await page.keyboard.press('Enter')
  await page.getByRole('heading', { name: 'mine.md' }).waitFor()
  // The copy holds the text as it was when the person began to write, "eight", and the original
  // keeps the "nine" that somebody else wrote.
  expect(readFileSync(join(drafts, 'mine.md'), 'utf8')).toBe('Mine: Open at eight.\n')
  expect(readFileSync(hours, 'utf8')).toBe('Open at nine.\n')
  // Under another name it is still open, with what is not saved.
  await page.getByRole('button', { name: 'Edit', exact: true }).click()
  await expect.poll(() => hasFocus(page.getByRole('textbox', { name: 'drafts/mine.md' }))).toBe(true)
  await page.keyboard.type('Still ')
  // Waits for the unsaved words under the new name, since renaming must not drop them. The first
  // call renames the document while it is being edited, the second after the person has left it
  // and come back.
  const rename = async (from: string, to: string) => {
    await sidebar.getByRole('button', { name: from, exact: true }).focus()
    await page.keyboard.press('F2')
    await page.getByRole('dialog').getByRole('textbox').fill(to)
    await page.keyboard.press('Enter')
    await page.getByRole('heading', { name: to }).waitFor()
    await page.getByText('Still Mine: Open at eight.').waitFor()
  }
  await rename('mine.md', 'ours.md')
  await page.getByRole('button', { name: 'New session', exact: true }).click()
  await sidebar.getByRole('button', { name: 'ours.md', exact: true }).click()
  await rename('ours.md', 'all.md')
  await sidebar.getByText('Prices').click()
  // A new one waits for its first words.
  const create = async (name: string) => {
    await sidebar.getByRole('button', { name: 'drafts', exact: true }).click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'New document' }).click()
    await page.getByRole('dialog').getByRole('textbox').fill(name)
    await page.keyboard.press('Enter')
  }
  await create('new.xlsx')
  // Nothing is clicked after the name is entered: a new table or text takes the keys by itself.
  await expect.poll(() => hasFocus(page.getByRole('grid'))).toBe(true)
  await create('new.md')
  await expect.poll(() => hasFocus(page.getByRole('textbox', { name: 'drafts/new.md' }))).toBe(true)
  await goToFile(page, 'discount')

  // The file closes, and not the application. What is not saved stays until the person gives it up.
  await page.keyboard.type('// Later. ')
  await page.keyboard.press('Control+W')
  await page.getByRole('dialog', { name: 'Save “discount.js”?' }).waitFor()
  await page.keyboard.press('Escape')
  await goToFile(page, 'prices')
  // "prices.txt" has nothing unsaved, so it closes without a question, and the other file shows
  // again with the words that were not saved.
  await page.keyboard.press('Control+W')
  await expect.poll(() => editor.textContent()).toContain('Later')
  first.process.kill('SIGTERM')
  // Unsaved words do not keep the application from ending in order.
  expect(await first.ended()).toBe(0)

  const second = (await computer.start()).page!
  await expect.poll(() => second.getByRole('textbox', { name: 'src/discount.js' }).textContent()).toContain('Later')
  // The words came back in the window but were never written to the file, so they are kept apart
  // from it.
  expect(onDisk()).not.toContain('Later')
})

/** The work of an agent that replaces a text. */
function change(from: string, to: string) {
  // With 5 and 7, the agent makes one replacement and then says "Now it is percent: 7."
  return [[{ call: 'editor', input: { path: 'src/discount.js', old_text: from, new_text: to } }], `Now it is ${to}.`]
}

/**
 * Waits for the file among the results before choosing, and then until the element with the focus
 * carries its name, so that what the caller types next goes into that file.
 */
async function goToFile(page: Page, name: string): Promise<void> {
  await page.keyboard.press('Control+P')
  await page.keyboard.type(name)
  await page.getByRole('option', { name }).waitFor()
  await page.keyboard.press('Enter')
  await expect.poll(() => page.evaluate(() => document.activeElement?.getAttribute('aria-label'))).toContain(name)
}
