/*
 * Opens the gallery of components in a real browser and checks that it can be used in several
 * ways: in other colours and languages, by mouse, keyboard and finger, on a desktop and on a
 * phone. One browser is started for the whole run. The tests run concurrently in it, so each opens
 * its own page and takes `expect` from its own context. Soft checks let a loop go through its
 * remaining cases after a failure, so one run names them all.
 */
import type { Locator, Page } from 'playwright-core'
import { afterAll, beforeAll, test } from 'vitest'
import { findBarriers, findColourBarriers } from '../../../../test/support/barriers.ts'
import { GalleryBrowser } from '../../../../test/support/gallery.ts'
import { hasFocus } from '../../../../test/support/hasFocus.ts'

let gallery: GalleryBrowser

beforeAll(async () => {
  gallery = await GalleryBrowser.start()
})

afterAll(() => gallery.close())

// Each pair of theme and colour vision occurs once over the two languages. That makes six looks
// instead of the twelve that all combinations would need.
test.concurrent.for([
  {
    language: 'EN',
    looks: [
      ['Dark', 'All colours'],
      ['Light', 'Red–green'],
      ['Dark', 'Blue–yellow'],
    ],
  },
  {
    language: 'ES',
    looks: [
      ['Light', 'All colours'],
      ['Dark', 'Red–green'],
      ['Light', 'Blue–yellow'],
    ],
  },
])('everybody can use and read every component: $language', async ({ language, looks }, { expect }) => {
  const page = await gallery.open('desktop')
  await choose(page, language)
  for (const [index, look] of looks.entries()) {
    await choose(page, ...look)
    // Within one language the looks differ only in their colours, so the whole search is done for
    // the first and the search for colours for the other two.
    const barriers = await (index === 0 ? findBarriers(page) : findColourBarriers(page))
    // The gallery shows the same card in several states.
    const others = barriers.filter((barrier) => !barrier.startsWith('landmark-unique'))
    expect.soft(others, look.join(', ')).toEqual([])
  }
})

test.concurrent('dialogs, menus and sheets have no barriers either, and give the focus back', async ({ expect }) => {
  const page = await gallery.open('desktop', 'Dialogs and toasts', 'Menus', 'Plan')
  for (const name of [
    'Confirmation',
    'Prompt',
    'From the left',
    'Session menu',
    'Mode',
    'Budget',
    'A task',
    'What it waits for',
  ]) {
    const opener = page.getByRole('button', { name, exact: true })
    // Opened by keyboard, from a control that is known to have the focus. The last step of the
    // round expects it back there after Escape.
    await opener.focus()
    await page.keyboard.press('Enter')
    await page.locator('[role=dialog], [role=menu]').waitFor()
    // Looks only inside what has just been opened. The page around it is covered by the test
    // above.
    expect.soft(await findBarriers(page, '[role=dialog], [role=menu]'), name).toEqual([])
    await page.keyboard.press('Escape')
    await expect.poll(() => hasFocus(opener), { message: name }).toBe(true)
  }
})

test.concurrent('a tooltip keeps no press from what lies below it, nor lies over a dialog', async ({ expect }) => {
  const page = await gallery.open('desktop', 'Buttons', 'Dialogs and toasts')
  await page.getByRole('button', { name: 'More', exact: true }).first().hover()
  const tooltip = page.getByRole('tooltip')
  await tooltip.waitFor()
  // Asks what a press on the middle of the tooltip would hit. An answer inside the tooltip's
  // parent, which includes the tooltip itself, would mean that it keeps the press from what lies
  // below.
  const isInTheWay = await tooltip.evaluate((element) => {
    const { x, y, width, height } = element.getBoundingClientRect()
    return element.parentElement?.contains(document.elementFromPoint(x + width / 2, y + height / 2))
  })
  expect(isInTheWay).toBe(false)
  // Sent without the mouse, which stays on “More”. A real click would move it away, and the
  // tooltip would go for that reason and not because of the dialog.
  await page.getByRole('button', { name: 'Confirmation' }).dispatchEvent('click')
  await page.getByRole('dialog').waitFor()
  expect(await page.locator('[role=tooltip]').filter({ visible: true }).count()).toBe(0)
})

test.concurrent('what a dialog says can be marked and copied, and its title cannot', async ({ expect }) => {
  const page = await gallery.open('desktop', 'Dialogs and toasts')
  await page.getByRole('button', { name: 'Confirmation' }).click()
  const dialog = page.getByRole('dialog')
  // A double click marks the word under the mouse where text can be marked. An empty string means
  // that nothing was.
  const mark = async (text: Locator) => {
    await text.dblclick()
    return page.evaluate('getSelection().toString()')
  }
  expect(await mark(dialog.getByRole('heading'))).toBe('')
  expect(await mark(dialog.getByRole('paragraph').first())).not.toBe('')
})

test.concurrent('a toast can be dismissed without closing the dialog below it', async ({ expect }) => {
  const page = await gallery.open('desktop', 'Dialogs and toasts')
  await page.getByRole('button', { name: 'Title only' }).click()
  // The toast is called up first, since its button lies on the page that the dialog then covers.
  await page.getByRole('button', { name: 'Confirmation' }).click()
  await page.getByRole('button', { name: 'Dismiss' }).click()
  // Waits until the toast is gone, so that the press has had its effect before the dialog is
  // counted.
  await page.getByText('Session archived').waitFor({ state: 'detached' })
  expect(await page.getByRole('dialog').count()).toBe(1)
})

test.concurrent('a task is moved by mouse, by keyboard and by touch, also into an empty group', async ({ expect }) => {
  const { page, handleOf, tasksOf, empty, hear } = await openChecklist('desktop')
  await handleOf('Measure the doors').hover()
  await page.mouse.down()
  // `force` skips the check that the target itself would receive the mouse, since what is being
  // dragged may lie between them.
  await handleOf('Choose a table').hover({ force: true })
  await empty.hover({ force: true })
  // The announcement tells that the move has been taken in. Letting go earlier could drop the task
  // at its former place.
  await hear('“Measure the doors” is at “Paperwork”.')
  await page.mouse.up()
  await expect.poll(() => tasksOf('Paperwork')).toEqual(['Measure the doors'])

  await handleOf('Choose a table').focus()
  // Space picks the task up where it is, and each arrow takes it one place down, the second into
  // the other group. Every key waits for its announcement, so none is pressed before the one
  // before it has worked.
  const steps = [
    ['Space', 'Choose a table'],
    ['ArrowDown', 'Paint the kitchen'],
    ['ArrowDown', 'Measure the doors'],
  ] as const
  for (const [key, place] of steps) {
    await page.keyboard.press(key)
    await hear(`“Choose a table” is at “${place}”.`)
  }
  await page.keyboard.press('Space')
  // Dropped at the place of “Measure the doors” from above, the task ends up behind it.
  await expect.poll(() => tasksOf('Paperwork')).toEqual(['Measure the doors', 'Choose a table'])

  const phone = await openChecklist('phone')
  // The drag by touch is sent through the debugging protocol, which ties this part to browsers
  // built on Chromium.
  const touchscreen = await phone.page.context().newCDPSession(phone.page)
  const touch = async (type: 'touchStart' | 'touchMove', target: Locator) => {
    // Touches the middle of the target: a box at x 20 with a width of 40 is touched at 40.
    const { x, y, width, height } = (await target.boundingBox())!
    const touchPoints = [{ x: x + width / 2, y: y + height / 2 }]
    await touchscreen.send('Input.dispatchTouchEvent', { type, touchPoints })
  }
  await touch('touchStart', phone.handleOf('Measure the doors'))
  await touch('touchMove', phone.empty)
  await phone.hear('“Measure the doors” is at “Paperwork”.')
  // The protocol wants an empty list here, as no finger is left on the screen.
  await touchscreen.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
  await expect.poll(() => phone.tasksOf('Paperwork')).toEqual(['Measure the doors'])
})

test.concurrent('on a phone nothing scrolls sideways and a finger hits every control', async ({ expect }) => {
  const page = await gallery.open('phone')
  await choose(page, 'Light')
  const { overflow, small } = await page.evaluate(() => {
    // Returns the names of the controls that are too small instead of their number, so a failure
    // says which they are.
    const controls = document.querySelectorAll<HTMLElement>('main :is(button, input, select, textarea, [role=tab])')
    return {
      overflow: document.documentElement.scrollWidth - innerWidth,
      small: [...controls]
        .filter((control) => {
          // Beside some buttons lies a hidden field that does their work.
          if (control.ariaHidden || !control.checkVisibility()) return false
          // A line of code is no higher than its text, and all of it can be pressed.
          if (control.closest('[data-pressable]')) return false
          // A label belongs to its checkbox, and `touch-target` reaches beyond the control's own box.
          const own = (control.closest('label') ?? control).getBoundingClientRect().height
          // The larger of the two heights counts, and 44 itself is enough: a button of 24 pixels
          // whose `::after` is 44 high passes. A height of `auto` is no number and counts as 0.
          return Math.max(own, Number.parseFloat(getComputedStyle(control, '::after').height) || 0) < 44
        })
        .map((control) => control.ariaLabel ?? control.textContent),
    }
  })
  expect({ overflow, small }).toEqual({ overflow: 0, small: [] })
})

/** At the top of the gallery, before any component. */
async function choose(page: Page, ...names: string[]): Promise<void> {
  // One after the other, and the first match each time, because examples further down may have a
  // radio button of the same name.
  for (const name of names) await page.getByRole('radio', { name, exact: true }).first().click()
}

/**
 * Everything returned here is bound to the first checklist on a page of its own, so the desktop
 * and the phone do not share any moves.
 */
async function openChecklist(device: 'desktop' | 'phone') {
  const page = await gallery.open(device, 'Checklists')
  const list = page.locator('#Checklists figure').first()
  // Mouse and touch go by places in the window, so the list has to be in view before a task is
  // dragged.
  await list.evaluate((element) => element.scrollIntoView())
  return {
    page,
    handleOf: (task: string) => list.getByRole('button', { name: `Move “${task}”` }),
    // Reads the names in their order on the page from the labels of the checkboxes: “Done: Measure
    // the doors” becomes “Measure the doors”.
    tasksOf: (group: string) =>
      list
        .getByRole('region', { name: group })
        .getByRole('checkbox')
        .evaluateAll((boxes) => boxes.map((box) => box.ariaLabel?.replace('Done: ', ''))),
    empty: list.getByText('No tasks yet'),
    /** What is said to people who do not see where a task is. */
    hear: (text: string) => page.getByText(text).waitFor({ state: 'attached' }),
  }
}
