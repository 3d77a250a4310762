/*
 * Runs the interface in a browser against the answers of `useWorkspace`, and checks keyboard use
 * and focus, narrow windows, barriers in two themes, touch on a phone, and what a reload keeps.
 * The tests wait for a heading or a layer before they look, since a search made before anything is
 * drawn could come back empty and pass. State changes reach an open page through `playEvent`, and
 * soft expectations let a test go on to its next screen.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { findBarriers, findColourBarriers } from '../../../../test/support/barriers.ts'
import { bridge } from '../../../../test/support/bridge.ts'
import { signedOut } from '../components/account/account.fixture.ts'
import { findTightPlaces, press, useWorkspace } from './useWorkspace.ts'

const workspace = useWorkspace()

test('everything is reached by keyboard, and the focus returns to where a layer was opened', async () => {
  // Set before the page asks for the list. The question about stopping the agent, further down,
  // rests on this state.
  workspace.sessions[1]!.state = 'running'
  const page = await workspace.open('desktop')
  await page.getByRole('heading', { name: 'Alpha' }).waitFor()
  const focused = () =>
    page.evaluate(() => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.textContent)

  await page.getByRole('button', { name: 'Add a folder' }).focus()
  await press(page, 'Tab', 'ArrowDown', 'Enter')
  await page.getByRole('heading', { name: 'Beta' }).waitFor()
  await press(page, 'F2')
  await page.getByRole('textbox', { name: 'Rename session' }).fill('Second')
  await press(page, 'Enter')
  expect.soft(workspace.sessions[1]?.title).toBe('Second')
  // The answer to the rename changes only the list of the tests and plays no event, and the page
  // still calls this session Beta, also in the dialog below.
  await expect.poll(focused).toBe('Beta')

  await press(page, 'Shift+F10', 'Escape')
  await expect.poll(focused).toContain('Menu of')

  bridge.answer({
    'session:archive': ({ sessionId, archived }) => {
      const payload = { ...workspace.sessions.find(({ id }) => id === sessionId)!, archived }
      // The callback runs in the page and cannot see `payload`, so the event goes in as an
      // argument. This handler tells the page of the archiving by the event alone, and leaves
      // `workspace.sessions` as it is.
      return page.evaluate((event) => playEvent(event), { kind: 'session-state', sessionId, payload } as const)
    },
  })
  await press(page, 'Shift+F10')
  await page.getByRole('menuitem', { name: 'Archive session' }).press('Enter')
  const question = page.getByRole('dialog', { name: 'Archive “Beta”?' })
  await question.getByText('Its agent is still working, and will be stopped.').waitFor()
  await question.getByRole('button', { name: 'Archive session' }).press('Enter')
  // The line below the archived one takes the focus. Near the end of the test Gamma is the last,
  // and Alpha takes it, because Beta is gone by then.
  await expect.poll(focused).toBe('Gamma')

  await press(page, 'Control+K')
  await page.getByRole('combobox').fill('gam')
  await press(page, 'Enter')
  await page.getByRole('heading', { name: 'Gamma' }).waitFor()

  await press(page, 'Control+,')
  await page.getByRole('heading', { name: 'General', exact: true }).waitFor()
  await page.getByRole('button', { name: 'Back to workspace' }).press('Enter')
  await expect.poll(focused).toBe('Message')

  await press(page, 'Control+Shift+B')
  await expect.poll(focused).toBe('Address')
  await press(page, 'Control+Shift+G')
  await page.locator('[role=tabpanel]:focus').getByText('Changes').waitFor()

  // Below the last line there is none to go on to.
  await page.locator('[data-row=Gamma]').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Archive session' }).click()
  await expect.poll(focused).toBe('Alpha')
})

test('in a narrow window, the keys for the sidebar show it in place of the panel that covers it', async () => {
  const page = await workspace.open('desktop')
  await page.setViewportSize({ width: 640, height: 480 })
  await page.getByRole('button', { name: 'Show the panel' }).click()
  const panel = page.getByRole('dialog', { name: 'Alpha' })
  await panel.waitFor()
  // With the panel open, the keys close it and show the sidebar; pressed again, they take the
  // sidebar away.
  await press(page, 'Control+B')
  await panel.waitFor({ state: 'detached' })
  const sidebar = page.getByRole('complementary', { name: 'Sidebar' })
  await sidebar.waitFor()
  await press(page, 'Control+B')
  await expect.poll(() => sidebar.count()).toBe(0)
})

// The handle between two landmarks belongs to neither.
const betweenLandmarks = { exclude: '[role=separator]' }

test.for([
  { theme: 'dark', hurdles: 'colours, names or structure', find: findBarriers },
  { theme: 'light', hurdles: 'colours', find: findColourBarriers },
])('in the $theme theme, nobody is kept out by $hurdles', async ({ theme, find }) => {
  const storage = { 'loomdesk.appearance': JSON.stringify({ theme }) }
  const page = await workspace.open('desktop', { storage })
  await page.getByRole('heading', { name: 'Alpha' }).waitFor()
  expect.soft(await find(page, betweenLandmarks), 'workspace').toEqual([])
  for (const name of ['Search', 'Choose a model', 'Ada Lovelace', 'Add a folder']) {
    await page.getByRole('button', { name }).click()
    await page.locator('[role=dialog], [role=menu]').waitFor()
    expect.soft(await find(page, '[role=dialog], [role=menu]'), name).toEqual([])
    // The layer must go before the next turn: a second one would make the locator above match two
    // elements, which Playwright refuses to wait for.
    await page.keyboard.press('Escape')
  }
  await page.getByRole('button', { name: 'New session', exact: true }).click()
  expect.soft(await find(page, betweenLandmarks), 'new session').toEqual([])

  // Comes before the reload, so that the page gets this status when it loads again.
  bridge.answer({ 'auth:status': signedOut })
  await page.reload()
  await page.getByRole('heading', { name: 'Sign in' }).waitFor()
  expect.soft(await find(page), 'sign-in').toEqual([])
})

test('on a phone nothing scrolls sideways and a finger hits every control', async () => {
  const page = await workspace.open('phone')
  await page.getByRole('heading', { name: 'Alpha' }).waitFor()
  expect.soft(await findTightPlaces(page), 'conversation').toEqual([])
  await page.getByRole('button', { name: 'Show the sidebar' }).tap()
  expect.soft(await findTightPlaces(page), 'sidebar').toEqual([])
  await page.getByRole('button', { name: 'Ada Lovelace' }).tap()
  await page.getByRole('menuitem', { name: 'Settings' }).tap()
  await page.getByRole('button', { name: 'General' }).tap()
  expect.soft(await findTightPlaces(page), 'settings').toEqual([])
  // A name also fits a part of a label, so without `exact` this would match “Back to workspace”
  // too.
  await page.getByRole('button', { name: 'Back', exact: true }).tap()
  await page.getByRole('button', { name: 'Back to workspace' }).tap()
  await page.getByRole('heading', { name: 'Alpha' }).waitFor()

  // The panel lies over the conversation, and with it over what the agent asks there.
  await page.getByRole('button', { name: 'Show the panel' }).tap()
  const panel = page.getByRole('dialog', { name: 'Alpha' })
  await panel.waitFor()
  // The approval is asked for while the panel is open, so the button “Show” must appear inside the
  // panel, and tapping it must take the panel away.
  const payload = { ...workspace.sessions[0]!, state: 'waiting_approval', pendingApproval: true } as const
  await page.evaluate((event) => playEvent(event), { kind: 'session-state', sessionId: payload.id, payload } as const)
  expect.soft(await findTightPlaces(page), 'panel').toEqual([])
  await panel.getByRole('button', { name: 'Show', exact: true }).tap()
  await panel.waitFor({ state: 'detached' })
})

test('another language leaves no word of the first, and widths, theme and language are there after a reload', async () => {
  const page = await workspace.open('desktop')
  await page.getByRole('heading', { name: 'Alpha' }).waitFor()
  const english = await readTexts(page)
  const separator = page.getByRole('separator', { name: 'Width of the sidebar' })
  await separator.focus()
  await press(page, 'ArrowRight', 'ArrowRight')
  // The x of the handle, which moves with the width of the sidebar and so stands for it.
  const width = (await separator.boundingBox())?.x
  const value = await separator.getAttribute('aria-valuenow')
  await page.setViewportSize({ width: 390, height: 820 })
  await separator.waitFor({ state: 'detached' })
  // Like a window that is made wider.
  await page.setViewportSize({ width: 700, height: 820 })
  await separator.waitFor()
  await page.setViewportSize({ width: 1280, height: 820 })
  // The window has been too narrow for the handle in between, and that must not change the width
  // that was chosen.
  await expect.poll(() => separator.getAttribute('aria-valuenow')).toBe(value)

  // The theme comes first, because its command is looked for by its English name.
  for (const command of ['light theme', 'Spanish']) {
    await press(page, 'Control+K')
    await page.getByRole('combobox').fill(command)
    await press(page, 'Enter')
    await page.getByRole('combobox').waitFor({ state: 'hidden' })
  }
  await page.getByRole('button', { name: 'Nueva sesión' }).waitFor()
  const names = ['LoomDesk', 'Ultradesk', 'Alpha', 'Beta', 'Gamma', 'work', 'Ada Lovelace']
  // A text found in both readings counts as untranslated unless it is a name, so a word that both
  // languages spell alike would fail here.
  const left = (await readTexts(page)).filter((text) => english.includes(text) && !names.includes(text))
  expect(left).toEqual([])

  await page.reload()
  await page.getByRole('button', { name: 'Nueva sesión' }).waitFor()
  expect(await page.evaluate(() => document.documentElement.dataset.theme)).toBe('light')
  // Found without its name, which is no longer the English one. A precision of 0 allows less than
  // half a pixel of difference.
  expect((await page.getByRole('separator').boundingBox())?.x).toBeCloseTo(width!, 0)
})

/** Every text that the page shows or says. */
async function readTexts(page: Page): Promise<string[]> {
  const texts = await page.evaluate(() => {
    const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
    const texts: (string | null)[] = []
    while (walker.nextNode()) texts.push(walker.currentNode.textContent)
    // An element with only one of the two attributes adds a null for the other, which the filter
    // at the end drops, together with texts without a letter such as “12”.
    for (const element of document.querySelectorAll('[aria-label], [placeholder]')) {
      texts.push(element.getAttribute('aria-label'), element.getAttribute('placeholder'))
    }
    return texts
  })
  return texts.filter((text): text is string => /\p{L}/u.test(text ?? ''))
}
