import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { StandInShell, StandInWindow } from './standInShell.ts'
import { loadWindowState, persistWindowState } from './windowState.ts'

const byDefault = { width: 1280, height: 820 }
const saved = { width: 900, height: 700, x: 100, y: 50, isMaximized: false }

let folder: string
let file: string
let shell: StandInShell
let warnings: string[]
const log = { warn: (_context: object, message: string) => void warnings.push(message) }

beforeEach(() => {
  folder = useFolder()
  file = join(folder, 'window-state.json')
  shell = new StandInShell(folder)
  warnings = []
})

test.each([
  ['{"width": 900,', 'window-state.json unreadable (invalid JSON); preserved corrupt file and using defaults'],
  ['{}', 'window-state.json has an unexpected shape; preserved file and using defaults'],
  ['[900, 700]', 'window-state.json has an unexpected shape; preserved file and using defaults'],
  ['{"width": "900", "height": 700}', 'window-state.json has an unexpected shape; preserved file and using defaults'],
  ['{"width": 900.5, "height": 700}', 'window-state.json has an unexpected shape; preserved file and using defaults'],
  ['{"width": 900, "height": 0}', 'window-state.json has an unexpected shape; preserved file and using defaults'],
])('a damaged file is kept aside and the window opens in its usual size: %s', async (content, warning) => {
  writeFileSync(file, content)
  expect(await loadWindowState({ shell, log })).toEqual(byDefault)
  expect(warnings).toEqual([warning])
  // The damaged file was renamed, not copied: nothing is left under the old name.
  expect(readdirSync(folder)).toEqual(['window-state.json.corrupt-0'])
})

test('a file that cannot be read is no reason not to start', async () => {
  // This folder does not exist, as on a first start. A missing file gives the defaults without a
  // warning.
  expect(await loadWindowState({ shell: new StandInShell(join(folder, 'new')), log })).toEqual(byDefault)
  expect(warnings).toEqual([])

  // A plain file where the data folder should be makes both reading and writing fail. Each logs a
  // warning and neither throws.
  writeFileSync(join(folder, 'file'), '')
  const broken = new StandInShell(join(folder, 'file'))
  expect(await loadWindowState({ shell: broken, log })).toEqual(byDefault)
  persistWindowState(new StandInWindow(), { shell: broken, log })
  expect(warnings).toEqual([
    'window-state.json could not be read; using defaults',
    'failed to persist window-state.json',
  ])
})

test('a place on a screen that is gone is used again when the screen is back', async () => {
  // The only screen spans x from 0 to 1919, so 1920 lies just outside it. Loading then answers the
  // defaults but leaves the file alone, which is why the place returns with the second screen. The
  // unknown key is dropped, not treated as damage.
  writeFileSync(file, JSON.stringify({ ...saved, x: 1920, futureKey: 1 }))
  expect(await loadWindowState({ shell, log })).toEqual(byDefault)
  shell.screens.push({ x: 1920, y: 0, width: 1920, height: 1080 })
  expect(await loadWindowState({ shell, log })).toEqual({ ...saved, x: 1920 })
})

test('a maximised window is saved with the size that it returns to', async () => {
  const window = new StandInWindow({ x: 100, y: 50, width: 900, height: 700 })
  window.maximize()
  persistWindowState(window, { shell, log })
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ ...saved, isMaximized: true })
})
