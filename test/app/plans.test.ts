/*
 * Plays a scripted agent and a person who work on the same plan at once, and checks that neither
 * loses what the other does. While a note and a new task are half typed in the page, the agent's
 * plan_update lands; both are then finished and must come out whole. After that, tasks are moved
 * by mouse, keyboard and touch, and the order is read from the same list after each move. The
 * steps build on each other: the order expected after one move is where the next one starts, so
 * none can be dropped or swapped alone.
 */
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { Computer } from '../support/application.ts'
import { hasFocus } from '../support/hasFocus.ts'
import { startModelServer } from '../support/modelServer/index.ts'
import { createShop } from '../support/shop.ts'
import { ask } from './ask.ts'
import { connectModels } from './connectModels.ts'

const update = (...operations: object[]) => [{ call: 'plan_update', input: { operations } }] as const
/**
 * Every task starts as pending. The type can be given, since one of the four items is a milestone
 * and not a task.
 */
const task = (id: string, title: string, order: number, type = 'task') => ({
  id,
  title,
  order,
  status: 'pending',
  type,
})

test('a person corrects a plan while an agent works through it, and moves its tasks by every means', async () => {
  const server = await startModelServer()
  onTestFinished(() => server.close())
  // Each key answers a message that is sent further down. The later updates carry an id and the
  // fields that change, and the rest of the task is expected to stay: “schema” keeps its title
  // although the update gives only its status.
  server.play({
    'make a plan': [
      update(
        task('schema', 'Migrate the schema', 0),
        task('website', 'Website', 1, 'milestone'),
        task('totals', 'Backfill the totals', 2),
        task('colours', 'Choose the colours', 3),
      ),
      'Here it is.',
    ],
    'go on': [update({ id: 'schema', status: 'done' }, { id: 'colours', title: 'Choose new colours' }), 'One is done.'],
    'say when it is done': [update({ id: 'totals', doneWhen: 'All sums fit.', note: 'At noon.' }), 'Said.'],
  })
  const computer = new Computer()
  const projectPath = join(computer.folder, 'corner-shop')
  createShop(projectPath)
  const application = await computer.start()
  await connectModels(application, server.url)
  const { id: sessionId } = await ask(application, 'session:create', { projectPath, environmentId: 'local' })
  const page = application.page!
  // The session was made by a call and not in the page, so the page is loaded again to start out
  // with it.
  await page.reload()
  const tell = (text: string) => ask(application, 'session:send', { sessionId, text })
  const readTask = async (id: string) =>
    (await ask(application, 'session:planGet', { sessionId })).items.find((item) => item.id === id)

  await tell('Make a plan')
  // The plan has four items, but the milestone is not counted, which leaves 0 of 3.
  await page.getByRole('button', { name: 'Plan: 0/3' }).click()
  const newTask = page.getByRole('textbox', { name: 'New task' })
  // Left unfinished on purpose: the rest follows only after the agent's change and the saved note.
  await newTask.fill('Half a sen')
  await page.getByRole('button', { name: 'Backfill the totals', exact: true }).click()
  await page.getByRole('button', { name: 'Edit', exact: true }).click()
  const notes = page.getByRole('textbox', { name: 'Notes' })
  await notes.fill('At ni')
  await tell('Go on')
  // The agent's update must have reached the page before the typing goes on, or the test would not
  // show that the fields outlast it.
  await page.getByText('1/3 done').waitFor()
  // End puts the caret behind the text that is there, so “At ni” and “ght.” make “At night.” Had
  // the update emptied the field, only “ght.” would be saved.
  await notes.press('End')
  await page.keyboard.type('ght.')
  await page.getByRole('button', { name: 'Save' }).click()
  // Saving gives the focus back to the button that opened the form, so that a person at the
  // keyboard keeps their place.
  await expect.poll(() => hasFocus(page.getByRole('button', { name: 'Edit', exact: true }))).toBe(true)
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.getByText('At night.').waitFor()
  await newTask.press('End')
  await page.keyboard.type('tence')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Half a sentence' }).waitFor()

  await tell('Say when it is done')
  // The agent sent both fields, but only doneWhen is taken. The note stays “At night.” instead of
  // “At noon.”, because a person has written it.
  await expect.poll(() => readTask('totals')).toMatchObject({ doneWhen: 'All sums fit.', note: 'At night.' })
  await page.getByRole('button', { name: 'Backfill the totals', exact: true }).click()

  const listLines = () => page.getByRole('list', { name: 'Plan' }).getByRole('listitem').allInnerTexts()
  // Only the first line of an item is compared, which is its title. It polls, because a move shows
  // in the list a little later.
  const isListed = (...lines: string[]) =>
    expect.poll(async () => (await listLines()).map((line) => line.split('\n')[0])).toEqual(lines)
  // The finished “Migrate the schema” stands last although its order is 0, and the task that the
  // person added comes behind the open ones.
  await isListed('Website', 'Backfill the totals', 'Choose new colours', 'Half a sentence', 'Migrate the schema')

  // Dropped on a line further up, the task takes that line's place and pushes it down: from place
  // 3 to place 1, counted from 0.
  await moveByMouse(page, 'Half a sentence', 'Backfill the totals')
  await isListed('Website', 'Half a sentence', 'Backfill the totals', 'Choose new colours', 'Migrate the schema')

  const title = page.getByRole('button', { name: 'Half a sentence', exact: true })
  await title.focus()
  await page.getByRole('button', { name: 'Move “Half a sentence”' }).focus()
  // Space picks the task up, each arrow takes it one place down, and the second Space drops it:
  // from place 1 to 3. Two nested frames are awaited after each key, because the callback of the
  // first one runs before that frame is drawn.
  for (const key of ['Space', 'ArrowDown', 'ArrowDown', 'Space']) {
    await page.keyboard.press(key)
    // Each step is drawn before the next one counts from there.
    await page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))))
  }
  await isListed('Website', 'Backfill the totals', 'Choose new colours', 'Half a sentence', 'Migrate the schema')

  await becomePhone(page)
  // The page was loaded again for the phone, so the plan has to be opened once more.
  await page.getByRole('button', { name: /^Plan: / }).click()
  await moveByFinger(page, 'Choose new colours', 'Backfill the totals')
  await isListed('Website', 'Choose new colours', 'Backfill the totals', 'Half a sentence', 'Migrate the schema')
})

async function findLine(page: Page, title: string) {
  // The point lies 20 pixels inside the left edge, so it hits the title however wide the button
  // is.
  const { x, y, height } = await findPlace(page.getByRole('button', { name: title, exact: true }))
  return { x: x + 20, y: y + height / 2 }
}

/** Waits until the control stands still, since its panel may be on its way in. */
async function findPlace(control: Locator) {
  // A trial click goes through Playwright's checks, among them that the control is visible and
  // does not move, without pressing it. boundingBox does not wait, and gives null for a control
  // that is not visible.
  await control.click({ trial: true })
  return (await control.boundingBox())!
}

async function moveByMouse(page: Page, moved: string, target: string): Promise<void> {
  // Both points are taken before the button goes down, since the lines may give way during the
  // drag.
  const [from, to] = [await findLine(page, moved), await findLine(page, target)]
  await page.mouse.move(from.x, from.y)
  await page.mouse.down()
  // Ten small moves give the list something to follow, where a single one would be a jump.
  await page.mouse.move(to.x, to.y, { steps: 10 })
  await page.mouse.up()
}

async function becomePhone(page: Page): Promise<void> {
  const devTools = await page.context().newCDPSession(page)
  const screen = { width: 390, height: 844, deviceScaleFactor: 1, mobile: true }
  // Size and touch are set before the page is loaded again, so that it starts as on a phone and
  // does not have to notice the change.
  await devTools.send('Emulation.setDeviceMetricsOverride', screen)
  await devTools.send('Emulation.setTouchEmulationEnabled', { enabled: true, maxTouchPoints: 1 })
  await page.reload()
}

async function moveByFinger(page: Page, moved: string, target: string): Promise<void> {
  const devTools = await page.context().newCDPSession(page)
  // The finger takes the handle and not the title, and stays at the handle's x the whole way. Only
  // the target's height matters.
  const handle = await findPlace(page.getByRole('button', { name: `Move “${moved}”` }))
  const [x, from, to] = [handle.x + handle.width / 2, handle.y + handle.height / 2, (await findLine(page, target)).y]
  await devTools.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [{ x, y: from }] })
  // The finger goes down in three parts of the way: from 500 to 400 it would touch 480, 440 and
  // 400.
  for (const part of [0.2, 0.6, 1]) {
    const touchPoints = [{ x, y: from + (to - from) * part }]
    await devTools.send('Input.dispatchTouchEvent', { type: 'touchMove', touchPoints })
  }
  // A touchEnd must carry no points, as no finger is left on the screen.
  await devTools.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
}
