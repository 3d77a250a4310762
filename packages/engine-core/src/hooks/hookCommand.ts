import { augmentNodeCommandForDebug } from '@loomdesk/engine-shared'
import { resolvePowerShellRuntime } from '../shell/index.ts'

/** The command line of a hook file: by its first line, else by its name. */
export function inferHookCommand(path: string, text: string, platform = process.platform): string[] {
  const shebang = parseShebangCommand(text)
  if (shebang) return [...(normalizeHookInterpreter(shebang, platform) ?? shebang), path]

  const [, extension = ''] = /\.(\w+)$/.exec(path.toLowerCase()) ?? []
  if (['js', 'mjs', 'cjs'].includes(extension)) return augmentNodeCommandForDebug(['node', path], { debugRole: 'hook' })
  if (['ts', 'mts', 'cts'].includes(extension)) return ['bun', 'run', path]
  if (extension === 'py') return platform === 'win32' ? ['py', '-3', path] : ['python3', path]
  if (extension !== 'ps1') return ['bash', path]
  const powerShell = resolvePowerShellRuntime({ platform })
  if (powerShell) return [powerShell, '-NoProfile', '-NonInteractive', '-File', path]
  throw new Error(`No hay un runtime PowerShell comprobado para ejecutar el hook ${path}`)
}

function parseShebangCommand(text: string): string[] | undefined {
  const [firstLine = ''] = text.split(/\r?\n/, 1)
  const [, command = ''] = /^#!(.*)/.exec(firstLine.trim()) ?? []
  return command.trim() === '' ? undefined : command.trim().split(/\s+/)
}

/** Writes an interpreter so that it is found on other systems, too. Nothing for one that is not known. */
function normalizeHookInterpreter([program = '', ...args]: string[], platform: NodeJS.Platform): string[] | undefined {
  const name = program.replaceAll('\\', '/').toLowerCase().split('/').at(-1) ?? ''
  // With options, only "env" itself knows which argument is the program.
  if (name === 'env' && args[0] && !args[0].startsWith('-')) return normalizeHookInterpreter(args, platform) ?? args
  if (name === 'bash' || name === 'sh' || name === 'zsh') return [name, ...args]
  if (name === 'python' || name === 'python3') return platform === 'win32' ? ['py', '-3', ...args] : [name, ...args]
  return undefined
}
