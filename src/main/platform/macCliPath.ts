import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'

/**
 * The `PATH` on which to look for the person's command-line tools. An application started from a desktop launcher
 * inherits a short one that lacks the folders where package managers put them.
 */
export function hostCliPath(platform: NodeJS.Platform, pathEnv: string): string {
  const folders = pathEnv.split(delimiter).filter((folder) => folder !== '')
  if (platform === 'darwin' && folders.includes('/usr/bin')) {
    folders.push('/opt/homebrew/bin', '/usr/local/bin')
  }
  if (platform === 'win32') {
    const { LOCALAPPDATA, APPDATA } = process.env
    folders.push(join(homedir(), '.local', 'bin'))
    if (LOCALAPPDATA) folders.push(join(LOCALAPPDATA, 'agy', 'bin'))
    if (APPDATA) folders.push(join(APPDATA, 'npm'))
  }
  return [...new Set(folders)].join(delimiter)
}
