/*
 * Drives the application through its window, from the first start to deleted sessions, while a
 * scripted model server plays the agent. A test starts the server, says with `play` what the agent
 * answers to which message, puts a shop project on a fresh `Computer` and starts the application
 * there. The first test sets everything up by clicking; the others connect the models and create
 * the session by direct calls and reload the page, so that the window shows them. From then on the
 * tests act on the page through the helpers at the end, and check the effects in the window, on
 * disk and in the requests that the server has recorded.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { Computer } from '../support/application.ts'
import { findBarriers } from '../support/barriers.ts'
import { hasFocus } from '../support/hasFocus.ts'
import { demoScripts, startModelServer } from '../support/modelServer/index.ts'
import { gitIn } from '../support/repository.ts'
import { createShop, SHOP_TASK, shopScripts } from '../support/shop.ts'
import { ask } from './ask.ts'
import { connectModels } from './connectModels.ts'
import { undo } from './windowSteps.ts'

// The agent works in a copy of the project here, so every step asks two things: what has happened
// in the copy, and whether the project itself is still untouched.
test('a newcomer gets from the first start to a mended file, and finds everything again', async () => {
  const server = await startModelServer()
  onTestFinished(() => server.close())
  // The messages of both sets are answered in one application. Where both had the same key, the
  // shop's script would win, since it is spread last.
  server.play({ ...demoScripts, ...shopScripts })
  const computer = new Computer()
  const shop = join(computer.folder, 'corner-shop')
  createShop(shop)
  const first = await computer.start()
  const page = first.page!

  await page.getByRole('button', { name: 'Add a model provider' }).click()
  await page.getByRole('button', { name: 'OpenAI-compatible server' }).click()
  await page.getByLabel('Address').fill(server.url)
  await page.keyboard.press('Enter')
  await page.getByText('Connected. It has 2 models.').waitFor()
  await expectNoBarriers(page)
  await page.getByRole('button', { name: 'Start a session' }).click()
  await page.getByRole('button', { name: 'Choose a folder' }).click()
  await page.getByRole('button', { name: 'corner-shop' }).click()
  await page.getByRole('button', { name: 'Choose “corner-shop”' }).click()
  await messageField(page).waitFor()
  await page.getByText('In a copy, without what git ignores').waitFor()
  // The composer has the focus, so that people can write at once.
  await page.keyboard.type(SHOP_TASK)
  await page.keyboard.press('Enter')

  await card(page, 'Read files?').waitFor()
  await expectNoBarriers(page)
  await answerCard(page, 'Read files?', 'Just this once')
  // This press must not answer the card. If it did, the next line would find no button to click
  // and would run into its timeout.
  await pressAgain(page, 'Search the files?', 'Just this once')
  await answerCard(page, 'Search the files?', 'Just this once')
  await answerCard(page, 'Run a command?', 'Just this once')
  // The closing parenthesis matters: “STEPS.find(” is not part of “STEPS.findLast(”, so this text
  // is there before the repair and gone after it.
  expect(readFileSync(join(shop, 'src/discount.js'), 'utf8')).toContain('STEPS.find(')
  await answerCard(page, 'Change a file?', 'This session')
  await answerCard(page, 'Run a command?', 'Just this once')
  await page.getByRole('button', { name: 'No, this is enough' }).click()
  const end = page.getByText('Large orders get their whole discount again')
  await end.waitFor()
  await expectNoBarriers(page)
  // Reads the file of the project, not of the copy, and reads it afresh at every call. The agent
  // has finished by now, yet the old text must still be there until the person brings the work
  // back.
  const readDiscount = () => readFileSync(join(shop, 'src/discount.js'), 'utf8')
  expect(readDiscount()).toContain('STEPS.find(')
  await page.getByRole('button', { name: 'Bring back into main' }).click()
  // A locator is looked up at every use, so this one also serves for the second time that the
  // dialog opens.
  const returning = page.getByRole('dialog', { name: 'Bring back into main' })
  await returning.getByText('src/discount.js').waitFor()
  await expectNoBarriers(page)
  await returning.getByLabel('Message of the commit').fill('Give large orders their discount')
  await returning.getByRole('button', { name: 'Bring back' }).click()
  await page.getByText('“main” has the changes now').waitFor()
  expect(readDiscount()).toContain('STEPS.findLast(')
  expect(gitIn(shop, 'log', '-1', '--format=%s')).toBe('Give large orders their discount')
  // Just the last turn of a request is read. Later requests carry the earlier results along as
  // history, and these would otherwise be counted again. What remains are the two runs of the
  // tests, in order: one with a failure before the change, and one without after it.
  const testResults = server.requests.flatMap(({ turns }) => turns.at(-1)?.results ?? []).map(({ text }) => text)
  expect(testResults.filter((text) => /pass \d/.test(text))).toEqual([
    expect.stringContaining('fail 1'),
    expect.stringContaining('fail 0'),
  ])

  // With this mode no card stands in the way of the edits that follow.
  await chooseMode(page, 'Edit freely')
  // The worktrees of a project lie in a folder with the project's name. The first entry is the
  // copy of this session; if there were none, `copy` would be undefined and the next check would
  // fail, which is why `copy!` is sound further down.
  const [copy] = readdirSync(join(computer.dataDir, 'worktrees/corner-shop'))
  expect(copy).toMatch(/^loom-large-orders-cost-too-much/)
  const notes = join(computer.dataDir, 'worktrees/corner-shop', copy!, 'pretend-notes.md')
  await send(page, 'edit')
  await page.getByText('Done: see').waitFor()
  await undo(page, 'edit')
  // The undo takes its time, so the field is polled. The text that comes back is also what the
  // next press of Enter sends again, without any typing.
  await expect.poll(() => messageField(page).inputValue()).toBe('edit')
  // Checked once, without polling: when the message is back in the composer, the file must already
  // be gone.
  expect(existsSync(notes)).toBe(false)
  await messageField(page).press('Enter')
  await page.getByText('Done: see').waitFor()
  await page.getByRole('button', { name: 'Bring back into main' }).click()
  await returning.getByText('pretend-notes.md').waitFor()
  await returning.getByRole('button', { name: 'Bring back' }).click()
  // The dialog goes away when the work is done, so the file can be looked for directly afterwards.
  await returning.waitFor({ state: 'detached' })
  expect(existsSync(join(shop, 'pretend-notes.md'))).toBe(true)
  await send(page, 'report')
  await page.getByRole('button', { name: 'Make a PDF' }).click()
  await page.getByText(/^pretend-report-\w+\.pdf$/).waitFor()
  // Its text can be marked and copied.
  await page.locator('.textLayer').getByText(/\w{3}/).first().click({ clickCount: 3, force: true })
  // A triple click marks a whole line or paragraph. The selection is read in the page itself, and
  // one letter or digit in it is enough.
  expect(await page.evaluate('getSelection().toString()')).toMatch(/\w/)
  await page.getByRole('button', { name: 'Hide the panel' }).click()

  await page.getByRole('button', { name: 'More' }).click()
  await page.getByRole('menuitem', { name: 'Rename session' }).click()
  await page.keyboard.type('Discount')
  await page.keyboard.press('Enter')
  await page.getByRole('heading', { name: 'Discount' }).waitFor()
  // The application has to end in an orderly way in spite of the signal, hence the exit code 0.
  // Waiting for the end also keeps two instances from using the same data folder at once.
  first.process.kill('SIGTERM')
  expect(await first.ended()).toBe(0)

  // The same `Computer` means the same data folder. Name, conversation and mode can therefore come
  // from nowhere but the disk.
  const second = (await computer.start()).page!
  await second.getByRole('heading', { name: 'Discount' }).waitFor()
  await second.getByText('Large orders get their whole discount again').waitFor()
  await second.getByRole('button', { name: 'Mode: Edit freely' }).waitFor()

  await second.getByRole('button', { name: 'More' }).click()
  await second.getByRole('menuitem', { name: 'Delete session' }).click()
  await second.getByRole('dialog').getByRole('button', { name: 'Delete session' }).click()
  // The copy is removed some time after the click. The folder that held it stays, as reading a
  // folder that is gone would throw and the poll would never succeed.
  await expect.poll(() => readdirSync(join(computer.dataDir, 'worktrees/corner-shop'))).toEqual([])
  // What has been brought back belongs to the project and outlives the session.
  expect(readDiscount()).toContain('STEPS.findLast(')
})

test('a person steers an agent, lets messages wait, stops it, and puts its sessions away', async () => {
  const server = await startModelServer()
  onTestFinished(() => server.close())
  // The first script asks for a command, and its second step looks at the last turn: if the
  // message sent meanwhile has arrived there, the answer is “Three without the tests.”, otherwise
  // “Four.”, for which nobody waits below. The answer with `Infinity` never ends by itself, so
  // that there is something to stop.
  server.play({
    'count the files': [
      ['I count.', { call: 'run_commands', input: { commands: ['ls | wc -l'] } }],
      ({ turns }) => (turns.at(-1)?.text.includes('without the tests') ? 'Three without the tests.' : 'Four.'),
    ],
    'what next': ['Now comes the next thing.'],
    'take your time': [['I think', { wait: Infinity }]],
  })
  const computer = new Computer()
  const projectPath = join(computer.folder, 'corner-shop')
  createShop(projectPath)
  const application = await computer.start()
  await connectModels(application, server.url)
  await ask(application, 'session:create', { projectPath, environmentId: 'local' })
  const page = application.page!
  await page.reload()

  // The open card holds the agent in the middle of its turn, so both further messages have to
  // wait. The one sent with Enter joins the running count; the one sent with Control+Enter gets an
  // answer of its own afterwards.
  await send(page, 'Count the files')
  await card(page, 'Run a command?').waitFor()
  await send(page, 'But without the tests')
  await send(page, 'What next?', 'Control+Enter')
  await page.getByText('2 messages wait for the agent').waitFor()
  await answerCard(page, 'Run a command?', 'Just this once')
  // An answer by mouse takes nobody out of the composer.
  expect(await hasFocus(messageField(page))).toBe(true)
  await page.getByText('Now comes the next thing.').waitFor()
  await page.getByText('Three without the tests.').waitFor()

  await send(page, 'Take your time')
  await page.getByText('I think').waitFor()
  await page.getByRole('button', { name: 'Stop' }).click()
  await send(page, 'What next?')
  // The first of the two answers came from the waiting message, the second comes after the stop.
  // `count()` does not wait, hence the poll.
  await expect.poll(() => page.getByText('Now comes the next thing.').count()).toBe(2)

  // Until then, the person would be asked whether to stop the agent.
  const readStates = async () => (await ask(application, 'session:list')).map(({ state }) => state)
  await expect.poll(readStates).not.toContain('running')
  // The palette opens from the composer, where the focus is.
  await page.keyboard.press('Control+K')
  await page.getByRole('combobox').fill('archive session')
  await page.keyboard.press('Enter')
  const sessions = page.getByRole('navigation', { name: 'Sessions' })
  // The search is confined to the list of sessions, because the same words can also stand in the
  // conversation as the first message.
  await expect.poll(() => sessions.getByText('Count the files').count()).toBe(0)
  await page.getByRole('button', { name: 'Show archived sessions' }).click()
  await sessions.getByText('Count the files').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Delete session' }).click()
  // While the dialog is still open, the session must exist: neither archiving nor the menu item
  // deletes it before the person confirms. Without `includeArchived` the list would leave it out.
  expect(await ask(application, 'session:list', { includeArchived: true })).toHaveLength(1)
  await page.getByRole('dialog').getByRole('button', { name: 'Delete session' }).click()
  await expect.poll(() => ask(application, 'session:list', { includeArchived: true })).toEqual([])
})

test('an agent that is to plan shows its plan, and changes the project after the person has agreed', async () => {
  const server = await startModelServer()
  onTestFinished(() => server.close())
  const operations = [{ id: 'a', title: 'Say when the shop opens', status: 'pending', type: 'task' }]
  const leave = { call: 'exit_plan_mode', input: {} }
  const edit = { call: 'editor', input: { path: 'hours.txt', new_text: 'From nine.' } }
  server.play({
    'when does the shop open?': [{ call: 'plan_update', input: { operations } }, leave, 'I think again.'],
    'go on': [leave, edit, 'Now it is written down.'],
  })
  const computer = new Computer()
  const projectPath = join(computer.folder, 'corner-shop')
  createShop(projectPath)
  const application = await computer.start()
  await connectModels(application, server.url)
  await ask(application, 'session:create', { projectPath, environmentId: 'local' })
  const page = application.page!
  await page.reload()

  await chooseMode(page, 'Plan')
  await send(page, 'When does the shop open?')
  await card(page, 'Carry out this plan?').getByText('Say when the shop opens').waitFor()
  await expectNoBarriers(page)
  // A refusal leaves the mode as it is and the project without the file.
  await answerCard(page, 'Carry out this plan?', 'Deny')
  await page.getByText('I think again.').waitFor()
  await page.getByRole('button', { name: 'Mode: Plan' }).waitFor()
  expect(readdirSync(projectPath)).not.toContain('hours.txt')

  await send(page, 'Go on')
  // This one answer agrees to the plan and changes the mode as well, so the edit needs no card of
  // its own.
  await answerCard(page, 'Carry out this plan?', 'Continue with “Edit freely”')
  await page.getByText('Now it is written down.').waitFor()
  await page.getByRole('button', { name: 'Mode: Edit freely' }).waitFor()
  // The session was created with the environment “local”, so the file appears in the project
  // folder itself and not in a copy.
  expect(readFileSync(join(projectPath, 'hours.txt'), 'utf8')).toBe('From nine.')
})

test('an approval card speaks one language, the one that the person has chosen', async () => {
  const server = await startModelServer()
  onTestFinished(() => server.close())
  // A path outside the project makes the card show all its parts: the reason, the target, the
  // session's folders and the choice of how much to open. Nobody answers it, so it stays open
  // while the language changes.
  server.play({
    'what is this machine called?': [[{ call: 'read_files', input: { files: [{ path: '/etc/hosts' }] } }]],
  })
  const computer = new Computer()
  const projectPath = join(computer.folder, 'corner-shop')
  createShop(projectPath)
  const application = await computer.start()
  await connectModels(application, server.url)
  await ask(application, 'session:create', { projectPath, environmentId: 'local' })
  const page = application.page!
  await page.reload()
  await send(page, 'What is this machine called?')
  const english = await card(page, 'Read outside the project?').innerText()
  // The language changes under the open card. Looking for the card by its Spanish title waits
  // until it has been drawn anew.
  await ask(application, 'config:set', { key: 'language', value: 'es' })
  const spanish = await card(page, '¿Leer fuera del proyecto?').innerText()
  // Splitting at runs of line breaks drops empty lines, so “a\n\nb” becomes “a” and “b”. The lists
  // hold every text of the card in order, and a single word left in the other language fails the
  // comparison.
  expect([english, spanish].map((text) => text.split(/\n+/))).toEqual([
    [
      'Read outside the project?',
      'This is outside the folders of the session.',
      '/etc/hosts to read',
      `The session’s folders: ${projectPath}`,
      '“This session” opens',
      'Only this file',
      'The whole folder',
      'This session',
      'Deny',
      'Just this once',
      'This session: reading hosts',
    ],
    [
      '¿Leer fuera del proyecto?',
      'Esto queda fuera de las carpetas de la sesión.',
      '/etc/hosts para leer',
      `Carpetas de la sesión: ${projectPath}`,
      '«Esta sesión» abre',
      'Solo este archivo',
      'Toda la carpeta',
      'Esta sesión',
      'Denegar',
      'Solo esta vez',
      'Esta sesión: leer hosts',
    ],
  ])
})

/** The gallery's tests do the same for the other languages and themes. */
async function expectNoBarriers(page: Page): Promise<void> {
  // The handle between two landmarks belongs to neither.
  expect.soft(await findBarriers(page, { exclude: '[role=separator]' })).toEqual([])
}

function messageField(page: Page) {
  return page.getByRole('textbox', { name: 'Message' })
}

/**
 * `fill` replaces what stands in the field and gives it the focus, which the key press needs, as
 * it goes to whatever has the focus.
 */
async function send(page: Page, text: string, keys = 'Enter'): Promise<void> {
  await messageField(page).fill(text)
  await page.keyboard.press(keys)
}

function card(page: Page, title: string) {
  return page.getByRole('region', { name: title })
}

/**
 * The click waits until the card and its button are there, so a test can answer several cards in a
 * row without waiting in between.
 */
async function answerCard(page: Page, title: string, answer: string): Promise<void> {
  await card(page, title).getByRole('button', { name: answer }).click()
}

/** The second press of a double click, which finds the next card in the place of the first. */
async function pressAgain(page: Page, title: string, answer: string): Promise<void> {
  // Moves the pointer over the button without pressing. The press below then lands there.
  await card(page, title).getByRole('button', { name: answer }).hover()
  // A count of 2 tells the page that this press belongs to a double click, although no first press
  // has reached this card.
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
}

async function chooseMode(page: Page, name: string): Promise<void> {
  // A name is matched as a part of the whole, so “Mode:” finds the button whichever mode it shows
  // at the moment.
  await page.getByRole('button', { name: 'Mode:' }).click()
  await page.getByRole('menuitemradio', { name }).click()
}
