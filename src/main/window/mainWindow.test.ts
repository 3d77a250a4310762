import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openMainWindow } from './mainWindow.ts'
import { StandInShell } from './standInShell.ts'

let folder: string

beforeEach(() => {
  vi.useFakeTimers()
  folder = mkdtempSync(join(tmpdir(), 'main-window-'))
})
afterEach(() => {
  vi.useRealTimers()
  rmSync(folder, { recursive: true })
})

async function open(language = 'en') {
  const shell = new StandInShell(folder)
  await openMainWindow({
    shell,
    log: { warn() {}, error() {} },
    projectRoot: folder,
    page: { folder: 'dist/page' },
    bridgeScript: '',
    onRequest: async () => undefined,
    getLanguage: () => language,
    isQuitting: () => false,
  })
  return shell.opened[0]!
}

test('the window returns to where it was left, maximised or not', async () => {
  const first = await open()
  expect(first.options).toMatchObject({ bounds: { width: 1280, height: 820 }, maximized: false })

  const file = join(folder, 'window-state.json')
  first.window.moveTo({ x: 10, y: 20, width: 900, height: 700 })
  vi.advanceTimersByTime(400)
  first.window.moveTo({ x: 30, y: 40, width: 900, height: 700 })
  vi.advanceTimersByTime(400)
  expect(existsSync(file)).toBe(false)
  vi.advanceTimersByTime(100)
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({ x: 30, y: 40 })

  first.window.maximize()
  first.window.close()
  expect(vi.getTimerCount()).toBe(0)
  const second = await open()
  expect(second.options).toMatchObject({ bounds: { x: 30, y: 40, width: 900, height: 700 }, maximized: true })
})

test.each([
  ['en', 'Reload'],
  ['es', 'Recargar'],
])('a page that keeps crashing is asked about in the language "%s"', async (language, accept) => {
  const { window } = await open(language)
  window.page.crash()
  await vi.advanceTimersByTimeAsync(0)
  expect({ questions: window.questions, reloads: window.page.reloads }).toEqual({ questions: [], reloads: 1 })

  window.page.crash()
  await vi.advanceTimersByTimeAsync(0)
  expect(window.questions).toMatchObject([{ accept }])
  expect(window.page.reloads).toBe(2)
})
