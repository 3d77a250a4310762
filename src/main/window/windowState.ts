import { join } from 'node:path'
import type { DesktopShell, Rectangle, ShellWindow } from '@loomdesk/desktop-shell'
import { readJsonFile, writeJsonAtomic } from '@loomdesk/engine-shared/storage'
import { z } from 'zod'

// Beyond these numbers, the file is damaged: people could not see the window, or it would not even open.
const length = z.int().min(100).max(32_767)
const coordinate = z.int32()

const windowStateSchema = z.object({
  width: length,
  height: length,
  x: coordinate.optional(),
  y: coordinate.optional(),
  isMaximized: z.boolean().optional(),
})

type WindowState = z.infer<typeof windowStateSchema>

/** Without a position, the system places the window. */
const defaultWindowState: WindowState = { width: 1280, height: 820 }

interface WindowStateNeeds {
  shell: Pick<DesktopShell, 'appDataDir' | 'displays'>
  log: { warn(context: object, message: string): void }
}

/** Answers where and how large the window was, or the default when that is unknown or no longer on any screen. */
export async function loadWindowState({ shell, log }: WindowStateNeeds): Promise<WindowState> {
  const file = stateFile(shell)
  try {
    const state = readSavedState(file, log)
    if (state && (await isOnScreen(state, shell))) return state
  } catch (error) {
    log.warn({ err: error, file }, 'window-state.json could not be read; using defaults')
  }
  return { ...defaultWindowState }
}

/** Saves the size that the window had before it was maximised, so that un-maximising returns to it after a restart. */
export function persistWindowState(
  window: Pick<ShellWindow, 'isMaximized' | 'bounds' | 'normalBounds'>,
  { shell, log }: WindowStateNeeds,
): void {
  try {
    const isMaximized = window.isMaximized()
    const { width, height, x, y } = isMaximized ? window.normalBounds() : window.bounds()
    writeJsonAtomic(stateFile(shell), { width, height, x, y, isMaximized } satisfies WindowState, 2)
  } catch (error) {
    log.warn({ err: error }, 'failed to persist window-state.json')
  }
}

function parseWindowState(value: unknown): WindowState | undefined {
  return windowStateSchema.safeParse(value).data
}

function stateFile(shell: Pick<DesktopShell, 'appDataDir'>): string {
  return join(shell.appDataDir, 'window-state.json')
}

function readSavedState(file: string, log: WindowStateNeeds['log']): WindowState | undefined {
  const value = readJsonFile(file, {
    validate: (content) => parseWindowState(content) !== undefined,
    onCorrupt({ error, preservedPath: preserved }) {
      // A file that could not be moved aside raises an error, and the caller reports that.
      if (preserved === null) return
      if (error instanceof SyntaxError) {
        const message = 'window-state.json unreadable (invalid JSON); preserved corrupt file and using defaults'
        log.warn({ err: error, preserved }, message)
      } else {
        log.warn({ preserved }, 'window-state.json has an unexpected shape; preserved file and using defaults')
      }
    },
  })
  return parseWindowState(value)
}

async function isOnScreen({ x, y }: WindowState, shell: Pick<DesktopShell, 'displays'>): Promise<boolean> {
  if (x === undefined || y === undefined) return true
  const displays = await shell.displays()
  return displays.some((display) => contains(display, x, y))
}

function contains(display: Rectangle, x: number, y: number): boolean {
  return x >= display.x && y >= display.y && x < display.x + display.width && y < display.y + display.height
}
