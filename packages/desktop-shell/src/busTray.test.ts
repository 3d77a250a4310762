/*
 * Drives openBusTray against a pretend desktop with a session bus, whose panel opens and closes on
 * demand. Each handler given to the tray pushes a word to one shared list, so the order of that
 * list shows which callbacks ran and when. The tests open and close the panel around menu choices,
 * notifications and the end of the bus.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { openBusTray } from './busTray.ts'
import { PretendDesktop } from './pretendDesktop.ts'
import type { TrayItem } from './shell.ts'

async function openTray(giveUpAfterMs?: number) {
  const desktop = await PretendDesktop.start(useFolder())
  onTestFinished(() => desktop.end())
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', desktop.address)
  onTestFinished(() => void vi.unstubAllEnvs())
  const told: string[] = []
  const tell = (what: string) => () => void told.push(what)
  const menu: TrayItem[] = [
    { label: 'Show my_window', onClick: tell('show') },
    'separator',
    { label: 'Quit', onClick: tell('quit') },
  ]
  const icon = { title: 'LoomDesk', icon: '/icons/icon.png', onClick: tell('icon'), onLost: tell('lost') }
  const tray = await openBusTray({ ...icon, menu }, { giveUpAfterMs })
  onTestFinished(() => tray.close())
  return { desktop, tray, told, tell }
}

test('the icon comes with the panel, works, and comes again when that has restarted', async () => {
  const { desktop, tray, told, tell } = await openTray()
  // The tray opens without a panel too, because a failed registration is swallowed.
  expect(await tray.isVisible()).toBe(false)

  desktop.openPanel()
  await desktop.seeIcon()
  expect(await tray.isVisible()).toBe(true)
  expect(await desktop.readMenu()).toEqual(['Show my__window', 'separator', 'Quit'])
  await desktop.pressIcon()
  await desktop.choose('Quit')
  desktop.closePanel()
  expect(await tray.isVisible()).toBe(false)

  desktop.openPanel()
  await desktop.seeIcon()
  // The new menu replaces the old one whole. Its first item has no onClick and so counts as
  // disabled, which the desktop's list shows in parentheses.
  tray.setMenu([{ label: 'Pausar' }, { label: 'Salir', onClick: tell('salir') }])
  expect(await desktop.readMenu()).toEqual(['(Pausar)', 'Salir'])
  await desktop.choose('Salir')
  expect(told).toEqual(['icon', 'quit', 'salir'])
})

test('a notification tells when it is pressed, and the icon when no panel or no bus comes back', async () => {
  // With 20 ms instead of the usual ten seconds, a lost panel is reported while the test runs.
  const { desktop, tray, told, tell } = await openTray(20)
  desktop.openPanel()
  await desktop.seeIcon()
  const shown = desktop.seeNotification()
  await Promise.all([
    tray.notify({ title: 'Approval required', body: 'A session waits.', onClick: tell('pressed') }),
    // A busy application reads the press together with the notification's number.
    shown.then((notification) => desktop.press(notification)),
  ])
  expect(desktop.notifications).toMatchObject([{ title: 'Approval required' }])
  await expect.poll(() => told).toEqual(['pressed'])

  desktop.closePanel()
  await expect.poll(() => told).toEqual(['pressed', 'lost'])
  desktop.end()
  // The end of the bus starts a wait of its own, so the loss is told a second time.
  await expect.poll(() => told).toEqual(['pressed', 'lost', 'lost'])
  expect(await tray.isVisible()).toBe(false)
  await expect(tray.notify({ title: 'Session completed', body: '' })).rejects.toThrow('The session bus is gone.')
})
