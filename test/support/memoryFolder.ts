import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { processExists } from '@loomdesk/engine-shared/storage'

const MEMORY = '/dev/shm'
const PREFIX = 'loomdesk-tests-'
const folder = join(MEMORY, `${PREFIX}${process.pid}`)

/**
 * The application waits until its files are on the disk, and each test waits along. Where Linux has room for files in its
 * memory, all folders of the tests lie there.
 */
export function setup(): void {
  if (!existsSync(MEMORY) || process.env.TMPDIR) return
  // Tests put programs into their folders.
  const mayRunPrograms = !/ \/dev\/shm \S+ \S*\bnoexec\b/.test(readFileSync('/proc/self/mounts', 'utf8'))
  if (!mayRunPrograms || process.availableMemory() < 8e9) return
  for (const name of readdirSync(MEMORY)) {
    if (name.startsWith(PREFIX) && !processExists(Number(name.slice(PREFIX.length)))) removeLeftover(join(MEMORY, name))
  }
  mkdirSync(folder, { mode: 0o700 })
  process.env.TMPDIR = folder
}

export function teardown(): void {
  remove(folder)
}

/** A run that was killed has left its folder, perhaps with a small disk mounted in it. */
function removeLeftover(path: string): void {
  try {
    for (const [, place] of readFileSync('/proc/self/mounts', 'utf8').matchAll(/^\S+ (\S+)/gm)) {
      if (place!.startsWith(`${path}/`)) execFileSync('umount', ['--lazy', place!])
    }
    remove(path)
  } catch {
    // A process of that run may still be ending. The next run tries again.
  }
}

function remove(path: string): void {
  rmSync(path, { recursive: true, force: true, maxRetries: 5 })
}
