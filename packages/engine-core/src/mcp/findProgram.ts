/*
 * Turns a command into the program file to start, going by the caller's folder and environment. A
 * command with a path in it is checked against `cwd`, while a bare name is looked up along PATH.
 * On Windows, both are also tried with the endings from PATHEXT. `isProgram` decides about each
 * candidate, and the first one it accepts wins.
 */
import { accessSync, closeSync, constants, openSync, readSync, statSync } from 'node:fs'
import { posix, win32 } from 'node:path'
import { readVariable } from '../sandbox/index.ts'

interface Place {
  cwd: string
  env: NodeJS.ProcessEnv
}

/** Where a command's program lies. Throws when there is none. */
export function findProgram(
  command: string,
  { cwd, env }: Place,
  { platform, isProgram }: { platform: NodeJS.Platform; isProgram: (path: string) => boolean } = {
    platform: process.platform,
    isProgram: isProgramFile,
  },
): string {
  const isWindows = platform === 'win32'
  const path = isWindows ? win32 : posix
  const extensions = isWindows ? (readVariable(env, 'PATHEXT') ?? '.COM;.EXE;.BAT;.CMD').split(';').filter(Boolean) : []
  const isComplete = extensions.some((extension) => command.toLowerCase().endsWith(extension.toLowerCase()))
  // With PATHEXT ".EXE;.CMD", "npx" is tried as npx, npx.EXE and npx.CMD, but "npx.cmd" only as it
  // stands.
  const names = isComplete ? [command] : [command, ...extensions.map((extension) => command + extension)]
  if (path.isAbsolute(command) || command.includes('/') || (isWindows && command.includes('\\'))) {
    const program = names.find((name) => isProgram(path.resolve(cwd, name)))
    // A relative command stays relative here, so it has to be started from the same `cwd`.
    if (program !== undefined) return program
    const tried = names.join(', ')
    throw new Error(`Cannot resolve MCP server executable "${command}": no matching file found (tried: ${tried}).`)
  }
  const folders = (readVariable(env, 'PATH') ?? '').split(path.delimiter).filter(Boolean)
  // Folders come before endings: any match in an earlier folder beats all those in a later one.
  const program = folders.flatMap((folder) => names.map((name) => path.join(folder, name))).find(isProgram)
  if (program !== undefined) return program
  const tried = isWindows ? ` (tried extensions: ${extensions.join(', ') || '(none)'})` : ''
  throw new Error(
    `Cannot resolve MCP server executable "${command}" on PATH${tried}. Provide an absolute path or ensure the executable is on PATH.`,
  )
}

function isProgramFile(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    // Folders can pass the check above too.
    if (!statSync(path).isFile()) return false
    // Beside "npx.cmd" lies a shell script "npx", which Windows cannot start.
    return process.platform !== 'win32' || win32.extname(path) !== '' || startsWith(path, 'MZ')
  } catch {
    // A file that is missing or cannot be read is a plain no, so the search goes on.
    return false
  }
}

function startsWith(path: string, text: string): boolean {
  const file = openSync(path, 'r')
  try {
    // A shorter file leaves zeros in the buffer and so does not match.
    const bytes = Buffer.alloc(text.length)
    readSync(file, bytes)
    return bytes.toString('latin1') === text
  } finally {
    closeSync(file)
  }
}
