import { accessSync, constants, statSync } from 'node:fs'
import { posix, win32 } from 'node:path'
import { readVariable } from './environment.ts'

/** Where a program may lie: in the folders of PATH, in their order. An absolute path is its own only candidate. */
export function executableCandidates(command: string, platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string[] {
  const isWindows = platform === 'win32'
  const path = isWindows ? win32 : posix
  if (path.isAbsolute(command)) return [path.normalize(command)]

  const folders = (readVariable(env, 'PATH') ?? '').split(path.delimiter).filter((folder) => folder !== '')
  const extensions = isWindows && path.extname(command) === '' ? readExtensions(env) : ['']
  return folders.flatMap((folder) => extensions.map((extension) => path.join(folder, command + extension)))
}

function readExtensions(env: NodeJS.ProcessEnv): string[] {
  return (readVariable(env, 'PATHEXT') ?? '.EXE;.CMD;.BAT;.COM').split(';').filter((extension) => extension !== '')
}

export function isExecutableFile(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}
