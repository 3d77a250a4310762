/*
 * Tests how appearance and focus source end up as data attributes on the root element, which the
 * tests share. Each theme test stubs a browser global first, then loads the module anew through
 * `loadPage` and reads the attributes after each change.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { installFocusSourceTracking } from './focusSource.ts'

const { dataset } = document.documentElement

/** The module as a newly loaded page has it. */
async function loadPage() {
  // `theme.ts` reads the stored choice and `matchMedia` while it is evaluated, so a stub must
  // stand before this and the import must not come from the cache.
  vi.resetModules()
  const page = await import('./theme.ts')
  page.applyAppearance()
  return page
}

beforeEach(() => {
  delete dataset.theme
  delete dataset.colorVision
})

test('the page looks like the system until somebody chooses, keeps the choice, and finds the way back', async () => {
  const system = Object.assign(new EventTarget(), { matches: true })
  vi.stubGlobal('matchMedia', () => system)
  const page = await loadPage()
  page.setAppearance({ colorVision: 'red-green' })
  expect([dataset.theme, dataset.colorVision]).toEqual(['light', 'red-green'])
  system.matches = false
  system.dispatchEvent(new Event('change'))
  expect([dataset.theme, page.readAppearance().theme]).toEqual(['dark', 'dark'])

  page.setAppearance({ theme: 'light' })
  // The system is dark by now, so the 'light' found after the reload can only come from storage.
  delete dataset.theme
  const { setAppearance } = await loadPage()
  expect([dataset.theme, dataset.colorVision]).toEqual(['light', 'red-green'])

  setAppearance({ theme: 'system' })
  vi.unstubAllGlobals()
  expect([dataset.theme, dataset.colorVision]).toEqual(['dark', 'red-green'])
})

test('a page that may keep nothing has colours all the same', async () => {
  vi.stubGlobal('localStorage', undefined)
  const page = await loadPage()
  page.setAppearance({ theme: 'light' })
  // Comes before the expectation, so that a failing one leaves no stub for the next test.
  vi.unstubAllGlobals()
  expect(dataset.theme).toBe('light')
})

test('the page knows whether keyboard or pointer was used last', () => {
  installFocusSourceTracking()
  expect(dataset.focusSource).toBe('keyboard')
  document.body.dispatchEvent(new Event('pointerdown', { bubbles: true }))
  expect(dataset.focusSource).toBe('pointer')
  document.body.dispatchEvent(new Event('keydown', { bubbles: true }))
  expect(dataset.focusSource).toBe('keyboard')
})
