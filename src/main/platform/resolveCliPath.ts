import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'
import { executableCandidates, getUserEnvironment, isExecutableFile } from '@loomdesk/engine-core/sandbox'
import { hostCliPath } from './macCliPath.ts'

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
