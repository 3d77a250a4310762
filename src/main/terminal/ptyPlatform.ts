import { existsSync } from 'node:fs'
import { userInfo } from 'node:os'
import { hostCliPath } from '../platform/index.ts'

/** A program with all that it is started with. */
interface PtyProgram {
  command: string
  args: string[]
  env: NodeJS.ProcessEnv
  encoding: 'utf8'
}

/** The person's shell, and an environment in which programs write colours and every script. */
export function resolvePtyPlatform(platform: NodeJS.Platform, inherited: NodeJS.ProcessEnv): PtyProgram {
  const env = {
    ...inherited,
    ...extendPath(platform, inherited),
    TERM: 'xterm-256color',
    COLORTERM: 'truecolor',
  }
  if (platform === 'win32') {
    return {
      command: inherited['POWERSHELL_EXE'] || 'powershell.exe',
      args: ['-NoLogo'],
      env: { ...env, PYTHONIOENCODING: 'utf-8' },
      encoding: 'utf8',
    }
  }
  return {
    command: inherited['SHELL'] || findLoginShell(),
    args: [],
    env: { ...env, LANG: inherited['LANG'] || 'C.UTF-8' },
    encoding: 'utf8',
  }
}

/** Windows calls the variable "Path", and would take a second one for another. */
function extendPath(platform: NodeJS.Platform, env: NodeJS.ProcessEnv) {
  const isPath = (name: string) => name === 'PATH' || (platform === 'win32' && name.toUpperCase() === 'PATH')
  const name = Object.keys(env).find(isPath) ?? 'PATH'
  return { [name]: hostCliPath(platform, env[name] ?? '') }
}

function findLoginShell(): string {
  const shells = ['/bin/zsh', userInfo().shell]
  return shells.find((shell) => shell && existsSync(shell)) || '/bin/sh'
}
