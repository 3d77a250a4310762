/*
 * Opens a scripted tray on a small Node program that stands in for a desktop's own and answers
 * what it reads at once. One test follows presses from that program's output to the callbacks,
 * then has the program die.
 */
import { expect, onTestFinished, test } from 'vitest'
import { openScriptedTray } from './scriptedTray.ts'

/** Presses whatever it is told to show, and ends on request. */
const script = `
console.log('ready')
require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const wish = JSON.parse(line)
  if (wish.title === 'Crash') process.exit(1)
  console.log(wish.menu ? 'item ' + wish.menu.indexOf('Quit') : 'notification ' + wish.notification)
})`

test('what the person presses is told, and that the program has died', async () => {
  const told: string[] = []
  const tell = (what: string) => () => void told.push(what)
  const menu = [
    { label: 'Show', onClick: tell('show') },
    'separator',
    { label: 'Quit', onClick: tell('quit') },
  ] as const
  const options = { title: 'LoomDesk', icon: '/icon.png', menu, onClick: tell('icon'), onLost: tell('lost') }
  const tray = await openScriptedTray(options, [process.execPath, '-e', script])
  onTestFinished(() => tray.close())
  // The opening menu goes out with the separator keeping its place, so the script answers `item
  // 2`, and place 2 is Quit.
  await expect.poll(() => told).toEqual(['quit'])
  await tray.notify({ title: 'Approval required', body: '', onClick: tell('notification') })
  await expect.poll(() => told).toEqual(['quit', 'notification'])
  // The script exits before it prints, so nothing is pressed and only the loss is told.
  await tray.notify({ title: 'Crash', body: '' })
  await expect.poll(() => told).toEqual(['quit', 'notification', 'lost'])
  expect(await tray.isVisible()).toBe(false)

  await expect(openScriptedTray(options, [process.execPath, '-e', ''])).rejects.toThrow('shows no icon')
})
