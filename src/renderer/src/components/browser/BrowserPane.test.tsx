/*
 * Drives the whole `BrowserPane` against a scripted bridge with two tabs, `shop` in view and
 * `news` behind it. `show` sets the answers and waits for the first tab list; `change` then plays
 * a later list as an event, as when a page moves on by itself. The tests check which state belongs
 * to a tab, who holds the focus, and which pane may detach the page.
 */
import type { BrowserTab } from '@loomdesk/ipc/areas/browser'
import { act, render, screen, waitFor } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { WorkbenchContext, type Workbench } from '../../contributions/index.ts'
import { readDraft } from '../sessions/sessionDrafts.ts'
import { BrowserPane } from './BrowserPane.tsx'

const sessionId = 'chat'
const shop: BrowserTab = {
  tabId: 'shop',
  url: 'https://shop.example.com/',
  title: 'Shop',
  hasOwnTitle: false,
  loading: false,
  ownerAgentKey: 'main',
  isVisible: true,
  canGoBack: false,
  canGoForward: false,
}
const news: BrowserTab = { ...shop, tabId: 'news', url: 'https://news.example.com/', title: 'News', isVisible: false }

const renderPane = () =>
  render(
    <WorkbenchContext value={{} as Workbench}>
      <BrowserPane sessionId={sessionId} />
    </WorkbenchContext>,
  )

let first: ReturnType<typeof renderPane>

async function show() {
  bridge.answer({
    'browser:tabList': { tabs: [shop, news], crashedPages: 0 },
    'browser:downloads': { downloads: [] },
    'browser:screenshot': { pngBase64: 'AAAA' },
    'browser:attach': undefined,
    'browser:detach': undefined,
    'browser:cancelPickElement': undefined,
  })
  first = renderPane()
  await screen.findByRole('button', { name: 'Shop' })
  return userEvent.setup()
}
/**
 * Wrapped in `act` so that React has drawn the new list before the next line looks at it.
 */
const change = (...tabs: BrowserTab[]) =>
  act(() => bridge.play({ kind: 'browser:tabList', sessionId, payload: { tabs, crashedPages: 0 } }))

test('an address that is being typed outlives where the page leads meanwhile', async () => {
  const user = await show()
  const address = screen.getByRole('textbox', { name: 'Address' })
  await user.type(address, 'exam')
  // The page moves on while the field has the focus, so the typed text stays. Escape then drops it
  // and uncovers the new address, not the one from before the typing.
  change({ ...shop, url: 'https://shop.example.com/cart' }, news)
  await user.keyboard('ple')
  expect(address).toHaveProperty('value', 'example')
  await user.keyboard('{Escape}')
  expect(address).toHaveProperty('value', 'https://shop.example.com/cart')
})

test('a drawing belongs to the tab on which it was begun', async () => {
  const user = await show()
  await user.click(screen.getByRole('button', { name: 'Draw on the page' }))
  await screen.findByRole('button', { name: 'Add to message' })
  change({ ...shop, isVisible: false }, { ...news, isVisible: true })
  expect(screen.queryByRole('button', { name: 'Add to message' })).toBeNull()
  expect(readDraft(sessionId).images).toEqual([])
  // Choosing `shop` again brings the drawing back, since it was only hidden; Escape is what ends
  // it.
  change(shop, news)
  await user.keyboard('{Escape}')
  expect(screen.queryByRole('button', { name: 'Add to message' })).toBeNull()
})

test("a page's question takes the keys of whoever is in the browser, and of nobody else", async () => {
  const user = await show()
  const isAsked = { ...shop, dialog: { type: 'confirm', message: 'Sure?', defaultPrompt: '' } } as const
  change(isAsked, news)
  // The focus is outside the pane here, so the question must not take it. After the click on the
  // address it may, and the address gets it back once the question is gone.
  expect(document.activeElement).toBe(document.body)
  change(shop, news)
  const address = screen.getByRole('textbox', { name: 'Address' })
  await user.click(address)
  change(isAsked, news)
  expect(document.activeElement).toBe(screen.getByRole('button', { name: 'OK' }))
  change(shop, news)
  expect(document.activeElement).toBe(address)
})

test('a panel that closes slowly leaves the page to the one that has taken its place', async () => {
  await show()
  let isShown = true
  bridge.answer({
    'browser:attach': () => void (isShown = true),
    'browser:detach': () => void (isShown = false),
  })
  // The second pane is mounted before the first goes, so the late detach of the first must not
  // hide the page that the second now shows.
  const next = renderPane()
  first.unmount()
  await screen.findByRole('button', { name: 'Shop' })
  expect(isShown).toBe(true)
  next.unmount()
  await waitFor(() => expect(isShown).toBe(false))
})
