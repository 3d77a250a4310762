import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'
import { executableCandidates, getUserEnvironment, isExecutableFile } from '@loomdesk/engine-core'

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

/** Where a command-line tool of the person's lies. Nothing when it is not installed. */
export function resolveCliPath(command: string): string | undefined {
  return executableCandidates(command, process.platform, getCliEnvironment()).find(isExecutableFile)
}

/** What such a tool is started with: it may need others, such as the Node.js that runs it. */
export function getCliEnvironment(): NodeJS.ProcessEnv {
  const env = getUserEnvironment()
  // Windows calls the variable "Path", and would take a second one for another.
  const name = Object.keys(env).find((key) => key.toUpperCase() === 'PATH') ?? 'PATH'
  const folders = [hostCliPath(process.platform, env[name] ?? ''), join(homedir(), '.local', 'bin')]
  return { ...env, [name]: folders.filter((folder) => folder !== '').join(delimiter) }
}
