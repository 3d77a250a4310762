import { spawn } from 'node:child_process'
import { localizedError } from '@loomdesk/ipc'

/** The size limit for an encrypted file, and for what comes out of it. */
export const MOST_SOPS_BYTES = 16 * 1024 * 1024
const TIMEOUT_MS = 30_000

export type SopsType = 'binary' | 'json'

/**
 * Decrypts a file with the person's `sops`, which finds their key by itself. The caller overwrites the answer with zeros. Nothing
 * that the program says is passed on.
 */
export async function decryptSops(encrypted: Uint8Array, type: SopsType = 'binary'): Promise<Buffer> {
  try {
    return await runSops(['--input-type', type, '--output-type', type, '-d', '/dev/stdin'], encrypted)
  } catch {
    throw localizedError(
      `Unable to decrypt SOPS${type === 'json' ? ' JSON' : ''} files. Check that SOPS and the age key are available.`,
      'vault.errors.sops',
    )
  }
}

function runSops(parameters: readonly string[], input: Uint8Array): Promise<Buffer> {
  // Node.js gives its children a socket, which no program can open as /dev/stdin. A pipe between them can be.
  const [program, args] =
    process.platform === 'win32' ? ['sops', parameters] : ['/bin/sh', ['-c', 'cat | sops "$@"', 'sh', ...parameters]]
  const { promise, resolve, reject } = Promise.withResolvers<Buffer>()
  const child = spawn(program, args, {
    stdio: ['pipe', 'pipe', 'ignore'],
    windowsHide: true,
    detached: process.platform !== 'win32',
  })
  const end = (reason: string) => {
    reject(new Error(reason))
    try {
      // The shell's children too.
      if (process.platform === 'win32') child.kill()
      else if (child.pid !== undefined) process.kill(-child.pid, 'SIGKILL')
    } catch {
      // The processes have ended by themselves.
    }
  }
  const timer = setTimeout(() => end('It takes too long.'), TIMEOUT_MS)
  const pieces: Buffer[] = []
  let size = 0
  child.stdout.on('data', (piece: Buffer) => {
    pieces.push(piece)
    size += piece.length
    if (size > MOST_SOPS_BYTES) end('Its output is too long.')
  })
  child.once('error', reject)
  child.once('close', (code) => {
    clearTimeout(timer)
    if (code === 0) resolve(Buffer.concat(pieces))
    else reject(new Error(`It ended with code ${code}.`))
    for (const piece of pieces) piece.fill(0)
  })
  // The program may fail before it has read all of its input.
  child.stdin.on('error', () => {})
  child.stdin.end(input)
  return promise
}
