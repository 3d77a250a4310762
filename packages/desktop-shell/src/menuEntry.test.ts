/*
 * Checks on Linux that a link of the scheme reaches the launcher through the system's own openers.
 * Each run has its own configuration and data folders, so the person's real choices stay
 * untouched. After the link has arrived, the test hands the scheme to another program and enters
 * the menu again, which must leave that choice alone.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { enterMenu } from './menuEntry.ts'

/**
 * A program that is not installed gives the status null, which skips the tests as a failure does.
 */
const canOpenLinks = [spawnSync('gio', ['version']), spawnSync('xdg-mime', ['--help'])].every(
  ({ status }) => status === 0,
)

test.skipIf(!canOpenLinks).each([
  ['gio open', 'año 5% "x" $HOME `id` \\n'],
  // As browsers do it under a window manager alone.
  ['xdg-open', 'a=b'],
])('a link starts the application with "%s", until the person gives it to another program', async (opener, name) => {
  const folder = join(useFolder(), name)
  mkdirSync(folder)
  vi.stubEnv('XDG_CURRENT_DESKTOP', '')
  vi.stubEnv('DISPLAY', ':0')
  // It would open what nobody takes.
  vi.stubEnv('BROWSER', 'true')
  vi.stubEnv('XDG_CONFIG_HOME', join(folder, 'config'))
  vi.stubEnv('XDG_DATA_HOME', join(folder, 'data'))
  onTestFinished(() => void vi.unstubAllEnvs())
  mkdirSync(join(folder, 'config'))
  const launcher = join(folder, 'launcher')
  writeFileSync(launcher, '#!/bin/sh\nprintf %s "$*" > "${0%/*}/opened"\n', { mode: 0o755 })
  await enterMenu({ launcher, folder, icon: join(folder, 'icon.png') })

  const link = 'loomdesk://session/a%20b?revision=1'
  const [program = '', ...parameters] = opener.split(' ')
  spawnSync(program, [...parameters, link])
  const opened = join(folder, 'opened')
  // The file exists a moment before its text does, so the poll compares the contents too.
  await expect.poll(() => existsSync(opened) && readFileSync(opened, 'utf8')).toBe(link)

  // The new icon path changes the entry, so `enterMenu` does write it again. Since an earlier
  // entry is there, it does not call `xdg-mime`.
  const choice = join(folder, 'config', 'mimeapps.list')
  writeFileSync(choice, readFileSync(choice, 'utf8').replaceAll('loomdesk.desktop', 'other.desktop'))
  // The next version.
  await enterMenu({ launcher, folder, icon: join(folder, 'next', 'icon.png') })
  expect(readFileSync(choice, 'utf8')).toContain('x-scheme-handler/loomdesk=other.desktop')
})
