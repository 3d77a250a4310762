import { spawn } from 'node:child_process'
import { fileURLToPath } from 'node:url'

export const projectRoot = fileURLToPath(new URL('..', import.meta.url))

/** Runs a program of `node_modules/.bin` or of the machine and answers its exit code. */
export function run(file: string, args: readonly string[]): Promise<number> {
  return new Promise((done, failed) => {
    const child = spawn(file, args, { cwd: projectRoot, stdio: 'inherit', shell: process.platform === 'win32' })
    child.on('error', failed)
    child.on('exit', (code) => done(code ?? 1))
  })
}

/** Runs a program and answers its output at the end, so that programs running side by side don't mix their lines. */
export function runQuietly(file: string, args: readonly string[]): Promise<{ code: number; output: string }> {
  return new Promise((done, failed) => {
    const child = spawn(file, args, {
      cwd: projectRoot,
      stdio: ['ignore', 'pipe', 'pipe'],
      shell: process.platform === 'win32',
    })
    let output = ''
    for (const stream of [child.stdout, child.stderr]) {
      stream.setEncoding('utf8').on('data', (text: string) => (output += text))
    }
    child.on('error', failed)
    child.on('close', (code) => done({ code: code ?? 1, output }))
  })
}
