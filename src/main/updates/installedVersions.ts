import { execFile, spawn, type StdioOptions } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { readdir, readFile, rename, rm } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { promisify } from 'node:util'
import { ENTRY, type Installation, NODE } from '@loomdesk/desktop-shell/installation'
import { hasErrorCode, processExists, writeFileAtomic } from '@loomdesk/engine-shared/storage'
import { isNewerDesktopVersion } from './versions.ts'

const FAILED_VERSION = 'LOOMDESK_FAILED_VERSION'

/** Has the launcher start this version from now on. To be called once the application is open. */
export function confirmStart({ currentFile, versionsDir, release }: Installation): void {
  const current = readCurrent(currentFile)
  if (isNewerDesktopVersion(current, release.version) || !existsSync(join(versionsDir, current || '?'))) {
    writeFileAtomic(currentFile, release.version)
  }
}

function readCurrent(currentFile: string): string {
  return existsSync(currentFile) ? readFileSync(currentFile, 'utf8').trim() : ''
}

/**
 * Starts another version in the place of this one, which has closed and is about to exit. If that one does not start, it is
 * thrown away, and this one starts again.
 */
export async function startVersion(
  { versionsDir, release }: Installation,
  version: string,
  launchArguments: readonly string[],
): Promise<void> {
  const start = (name: string, stdio: StdioOptions, env = process.env) => {
    const folder = join(versionsDir, name)
    const options = { detached: true, windowsHide: true, stdio, env }
    return spawn(join(folder, NODE), [join(folder, ENTRY), ...launchArguments], options)
  }
  const next = start(version, ['ignore', 'ignore', 'ignore', 'ipc'])
  const hasStarted = await new Promise<boolean>((resolve) => {
    next.once('message', () => resolve(true))
    next.once('exit', (code) => resolve(code === 0))
    next.once('error', () => resolve(false))
  })
  if (hasStarted) {
    console.log(`LoomDesk goes on as version ${version}, no longer from this terminal.`)
    return
  }
  await rm(join(versionsDir, version), { recursive: true, force: true }).catch(() => {})
  start(release.version, 'ignore', { ...process.env, [FAILED_VERSION]: version })
}

/** Answers the version that this one had to take the place of, if there is any. */
export function takeFailedVersion(): string | undefined {
  const version = process.env[FAILED_VERSION]
  // Agents and terminals inherit what stays there.
  delete process.env[FAILED_VERSION]
  return version
}

/** Removes versions before the current one from which nothing runs any more, and what interrupted updates have left. */
export async function removeOldVersions({ currentFile, versionsDir }: Installation): Promise<void> {
  const current = readCurrent(currentFile)
  const commands = await listCommands()
  for (const name of await readdir(versionsDir)) {
    const folder = join(versionsDir, name)
    if (name.startsWith('.')) {
      const owner = Number(name.split('-').at(-1))
      if (!processExists(owner)) await rm(folder, { recursive: true, force: true })
    } else if (isNewerDesktopVersion(name, current) && !commands.includes(`${folder}${sep}`)) {
      await removeVersion(folder, join(versionsDir, `.removed-${name}-${process.pid}`))
    }
  }
}

async function removeVersion(folder: string, doomed: string): Promise<void> {
  try {
    // In one step, so that no half of it is ever taken for a version.
    await rename(folder, doomed)
  } catch (error) {
    // Windows keeps a folder from which something runs. Another process may have removed it, too.
    if (hasErrorCode(error, 'EPERM', 'EACCES', 'EBUSY', 'ENOENT')) return
    throw error
  }
  await rm(doomed, { recursive: true, force: true })
}

/** What all processes were started with, in one text. Jobs and other windows may run from a version for days. */
async function listCommands(): Promise<string> {
  if (process.platform === 'win32') return ''
  if (process.platform === 'linux') {
    const ids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name))
    const commands = await Promise.all(ids.map((id) => readFile(`/proc/${id}/cmdline`, 'utf8').catch(() => '')))
    return commands.join('\n')
  }
  const { stdout } = await promisify(execFile)('ps', ['-A', '-ww', '-o', 'command='], { maxBuffer: 64 * 1024 * 1024 })
  return stdout
}
