import { dirname, join } from 'node:path'
import { openBusTray } from './busTray.ts'
import { macTray, openScriptedTray, windowsTray } from './scriptedTray.ts'
import type { LaunchOptions, Tray, TrayOptions } from './shell.ts'

export async function openTray(options: TrayOptions, { headless }: Pick<LaunchOptions, 'headless'>): Promise<Tray> {
  const { platform } = process
  if (platform !== 'darwin' && platform !== 'win32') return openBusTray(options)
  // Tests bring a session bus of their own, but there is only one of these.
  if (headless) throw new Error('There is no icon for a window that nobody sees.')
  if (platform === 'win32') return openScriptedTray(options, windowsTray)
  // The menu bar gives it its own colour.
  return openScriptedTray({ ...options, icon: join(dirname(options.icon), 'trayTemplate.png') }, macTray)
}
