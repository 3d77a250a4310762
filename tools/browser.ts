import { spawnSync } from 'node:child_process'
import { findBrowser } from '@loomdesk/desktop-shell/browser'

/** Finds the browser that shows the windows, or installs one where the machine can do that by itself. */
export function requireBrowser(): void {
  if (findBrowser()) return
  if (process.platform === 'linux' && process.getuid?.() === 0 && installWithApt()) return
  console.error('LoomDesk needs Chromium, Google Chrome or Microsoft Edge. Install one of them and start again.')
  process.exit(1)
}

function installWithApt(): boolean {
  if (spawnSync('apt-get', ['--version']).status !== 0) return false
  console.log('Installing Chromium…')
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  const apt = (...args: string[]) =>
    spawnSync('apt-get', args, { env, stdio: ['ignore', 'ignore', 'inherit'] }).status === 0
  return apt('update') && apt('install', '--yes', '--no-install-recommends', 'chromium') && findBrowser() !== undefined
}
