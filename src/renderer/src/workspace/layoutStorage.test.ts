/*
 * Runs the layout functions against localStorage, with nothing mocked here. The first test needs
 * the layout key to be empty when it starts.
 */
import { expect, test } from 'vitest'
import { layoutStorage, readPersistedLayout, writePersistedLayout } from './layoutStorage.ts'

test('each group of panels keeps its own widths, and other settings stay', () => {
  expect([readPersistedLayout(), layoutStorage.getItem('a')]).toEqual([{ version: 2 }, null])
  writePersistedLayout({ isSidebarHidden: true })
  layoutStorage.setItem('a', '30')
  layoutStorage.setItem('b', '50')
  expect(readPersistedLayout()).toEqual({ version: 2, isSidebarHidden: true, panels: { a: '30', b: '50' } })
})

// Version 1 loses its panels but keeps other: 7, while cut-off JSON and a stored null leave the
// bare version.
test.each([
  ['{"version":1,"panels":{"a":"30"},"other":7}', { version: 2, other: 7 }],
  ['{"version":', { version: 2 }],
  ['null', { version: 2 }],
])('%s of an older or broken layout leaves %j', (stored, layout) => {
  localStorage.setItem('loomdesk.layout', stored)
  expect(readPersistedLayout()).toEqual(layout)
})
