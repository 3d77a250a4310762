import { statSync } from 'node:fs'
import { executableCandidates, isExecutableFile } from '@loomdesk/engine-core/sandbox'
import { localizedError } from '@loomdesk/ipc'

// A pseudo-terminal that finds no program or folder starts all the same, and ends at once.

export function requireFolder(folder: string): void {
  if (statSync(folder, { throwIfNoEntry: false })?.isDirectory()) return
  throw localizedError(`The folder "${folder}" does not exist.`, 'terminal.noFolder', { folder })
}

export function requireProgram(command: string, env: NodeJS.ProcessEnv): void {
  const places = /[/\\]/.test(command) ? [command] : executableCandidates(command, process.platform, env)
  if (places.some(isExecutableFile)) return
  throw localizedError(`The shell "${command}" does not exist.`, 'terminal.noShell', { command })
}
