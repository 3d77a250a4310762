import { openBusTray } from './busTray.ts'
import { macTray, openScriptedTray, windowsTray } from './scriptedTray.ts'
import type { LaunchOptions, Tray, TrayOptions } from './shell.ts'

export async function openTray(options: TrayOptions, { headless }: Pick<LaunchOptions, 'headless'>): Promise<Tray> {
  const program = { darwin: macTray, win32: windowsTray }[process.platform as string]
  if (!program) return openBusTray(options)
  // Tests bring a session bus of their own, but there is only one of these.
  if (headless) throw new Error('There is no icon for a window that nobody sees.')
  return openScriptedTray(options, program)
}
