import { accessSync, constants, readFileSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, isAbsolute, join } from 'node:path'

type Environment = Readonly<Record<string, string | undefined>>

const linuxCommands = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
]
const windowsPrograms = [
  'Chromium\\Application\\chrome.exe',
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
]

/**
 * The program of an installed Chromium, Chrome or Edge, or nothing. `LOOMDESK_BROWSER`, a path or a command's name, comes
 * before every other.
 */
export function findBrowser(env: Environment = process.env): string | undefined {
  const wanted = env['LOOMDESK_BROWSER']
  return [...(wanted ? inPath(wanted, env) : []), ...usualPlaces(env)].find(isBrowser)
}

function usualPlaces(env: Environment): string[] {
  if (process.platform === 'darwin') {
    return ['Chromium', 'Google Chrome', 'Microsoft Edge'].flatMap((name) =>
      ['/', homedir()].map((root) => join(root, 'Applications', `${name}.app`, 'Contents', 'MacOS', name)),
    )
  }
  if (process.platform === 'win32') {
    const roots = [env['LOCALAPPDATA'], env['ProgramFiles'], env['ProgramFiles(x86)']].filter(
      (root) => root !== undefined,
    )
    return windowsPrograms.flatMap((program) => roots.map((root) => join(root, program)))
  }
  const commands = linuxCommands.flatMap((command) => inPath(command, env))
  // A snap comes last, because it reaches only a part of the person's folders.
  return [...commands.filter((path) => !path.startsWith('/snap/')), '/snap/bin/chromium']
}

function inPath(command: string, env: Environment): string[] {
  if (isAbsolute(command)) return [command]
  const folders = (env['PATH'] ?? '').split(delimiter).filter((folder) => isAbsolute(folder))
  return folders.map((folder) => join(folder, command))
}

function isBrowser(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    const file = statSync(path)
    // Ubuntu's own `chromium-browser` is a script that starts the snap, or asks for it when it is not installed.
    return file.isFile() && !(file.size < 10_000 && readFileSync(path, 'latin1').includes('/snap/bin/chromium'))
  } catch {
    return false
  }
}
