import { beforeEach, expect, test, vi } from 'vitest'
import { installFocusSourceTracking } from './focusSource.ts'

const { dataset } = document.documentElement

/** The module as a newly loaded page has it. */
async function loadPage() {
  vi.resetModules()
  const page = await import('./theme.ts')
  page.applyAppearance()
  return page
}

beforeEach(() => {
  delete dataset.theme
  delete dataset.colorVision
})

test('the page is dark until somebody changes it, and then keeps the choice', async () => {
  const page = await loadPage()
  expect([dataset.theme, dataset.colorVision]).toEqual(['dark', 'default'])
  page.setAppearance({ theme: 'light' })
  page.setAppearance({ colorVision: 'red-green' })
  expect([dataset.theme, dataset.colorVision]).toEqual(['light', 'red-green'])

  delete dataset.theme
  await loadPage()
  expect([dataset.theme, dataset.colorVision]).toEqual(['light', 'red-green'])
})

test('a page that may keep nothing has colours all the same', async () => {
  vi.stubGlobal('localStorage', undefined)
  const page = await loadPage()
  page.setAppearance({ theme: 'light' })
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
