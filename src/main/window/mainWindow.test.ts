import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { language, uiZoom } from '@loomdesk/ipc/areas/system'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { ConfigStore } from '../platform/index.ts'
import { openMainWindow } from './mainWindow.ts'
import { StandInShell } from './standInShell.ts'

let folder: string

beforeEach(() => {
  vi.useFakeTimers()
  folder = useFolder()
})
afterEach(() => vi.useRealTimers())

/**
 * Each call builds a new shell and a new config store over the same folder. A second call in a
 * test therefore acts like a restart: it reads the window state and settings that the first one
 * left on disk.
 */
async function open(chosen: { language?: 'en' | 'es'; workingAgents?: number; mayStay?: boolean } = {}) {
  const shell = new StandInShell(folder)
  const config = new ConfigStore(join(folder, 'config.json'))
  await config.set(language, chosen.language ?? 'en')
  const onClosed = vi.fn<(agentsGoOn?: boolean) => void>()
  const main = await openMainWindow({
    shell,
    config,
    log: { warn() {}, error() {} },
    projectRoot: folder,
    page: { folder: 'dist/page' },
    bridgeScript: '',
    onRequest: async () => undefined,
    countBusySessions: () => chosen.workingAgents ?? 0,
    // Read from `chosen` at each call, so a test can change the object after opening and get
    // another answer.
    mayStay: async () => chosen.mayStay ?? false,
    isQuitting: () => false,
    onClosed,
  })
  return { ...shell.opened[0]!, shell, config, main, onClosed }
}

test('the window returns to where it was left, maximised or not', async () => {
  const first = await open()
  expect(first.options).toMatchObject({ bounds: { width: 1280, height: 820 }, maximized: false })

  const file = join(folder, 'window-state.json')
  first.window.moveTo({ x: 10, y: 20, width: 900, height: 700 })
  vi.advanceTimersByTime(400)
  first.window.moveTo({ x: 30, y: 40, width: 900, height: 700 })
  vi.advanceTimersByTime(400)
  // 800 ms have passed since the first move, but the second one restarted the 500 ms wait and is
  // only 400 ms old. The next 100 ms complete it.
  expect(existsSync(file)).toBe(false)
  vi.advanceTimersByTime(100)
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({ x: 30, y: 40 })

  first.window.maximize()
  first.window.close()
  // Maximising started another wait. Closing saves at once and clears it, so no late write
  // follows.
  expect(vi.getTimerCount()).toBe(0)
  const second = await open()
  expect(second.options).toMatchObject({ bounds: { x: 30, y: 40, width: 900, height: 700 }, maximized: true })
})

test.each([
  ['en', 'Reload'],
  ['es', 'Recargar'],
] as const)('a page that keeps crashing is asked about in the language "%s"', async (chosen, accept) => {
  const { window } = await open({ language: chosen })
  window.page.crash()
  // Advancing by 0 ms lets the pending promises run without moving the clock.
  await vi.advanceTimersByTimeAsync(0)
  expect({ questions: window.questions, reloads: window.page.reloads }).toEqual({ questions: [], reloads: 1 })

  window.page.crash()
  await vi.advanceTimersByTimeAsync(0)
  expect(window.questions).toMatchObject([{ accept }])
  expect(window.page.reloads).toBe(2)
})

test('a window whose program dies comes back in its place, until that happens twice within a minute', async () => {
  const { window, shell, main, onClosed } = await open()
  window.moveTo({ x: 30, y: 40, width: 900, height: 700 })
  window.crash()
  await vi.advanceTimersByTimeAsync(0)
  expect(shell.opened).toHaveLength(2)
  expect(shell.opened[1]!.options.bounds).toEqual({ x: 30, y: 40, width: 900, height: 700 })
  // Exactly 60,000 ms since the reopening no longer counts as within a minute, so the next crash
  // opens a third window. The one after it comes 59,000 ms later and ends in `onClosed` instead.
  await vi.advanceTimersByTimeAsync(60_000)
  main.send('to the new window')
  expect(shell.opened[1]!.window.events).toEqual(['to the new window'])

  shell.opened[1]!.window.crash()
  await vi.advanceTimersByTimeAsync(0)
  expect(shell.opened).toHaveLength(3)
  expect(onClosed).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(59_000)
  shell.opened[2]!.window.crash()
  await vi.advanceTimersByTimeAsync(0)
  expect(onClosed).toHaveBeenCalledOnce()
  expect(shell.opened).toHaveLength(3)
})

test('whoever closes the window or restarts is asked first while agents work', async () => {
  const idle = await open()
  expect(await idle.options.confirmClose!()).toBe(true)
  expect(await idle.main.confirmQuit()).toBe(true)
  expect(idle.window.questions).toEqual([])

  const busy = await open({ workingAgents: 2 })
  busy.window.answer = false
  expect(await busy.options.confirmClose!()).toBe(false)
  expect(await busy.main.confirmQuit('restart')).toBe(false)
  const question = { message: expect.stringContaining('2'), preselected: 'refuse' }
  expect(busy.window.questions).toMatchObject([
    { ...question, accept: 'Quit' },
    { ...question, accept: 'Restart' },
  ])
})

test('whoever closes the window is asked nothing where the agents go on, and is asked when they quit without it', async () => {
  const desktop = { workingAgents: 1, mayStay: true }
  const { main, options, shell, window, onClosed } = await open(desktop)
  expect(await options.confirmClose!()).toBe(true)
  // The panel dies.
  desktop.mayStay = false
  window.close()
  // The answer given when closing was confirmed is what gets reported, although `mayStay` would
  // say false by now.
  expect(onClosed.mock.calls).toEqual([[true]])
  expect(main.isOpen()).toBe(false)

  // With the window gone, the shell asks. Both calls wait for the same question, so it is put
  // once.
  expect(await Promise.all([main.confirmQuit(), main.confirmQuit()])).toEqual([true, true])
  expect(window.questions).toEqual([])
  expect(shell.questions).toHaveLength(1)

  await Promise.all([main.show(), main.show()])
  expect(main.isOpen()).toBe(true)
  // The first window and one more: the two simultaneous calls to `show` shared one opening.
  expect(shell.opened).toHaveLength(2)
})

test('the window has the chosen size of the interface, from the start and after a change', async () => {
  const { options, window, config } = await open()
  expect(options.zoom).toBe(1)
  await config.set(uiZoom, 1.25)
  expect(window.zoom).toBe(1.25)
  expect((await open()).options.zoom).toBe(1.25)
})
