import { statfs } from 'node:fs/promises'
import { runGit } from '@loomdesk/engine-core/git'

/** For git's own files. */
const SPARE_BYTES = 16 * 1024 * 1024

/**
 * Whether the disk has room for the files that differ between two trees. Git deletes the old ones before it writes the new
 * ones: without room, files would be gone, also with what the person has not committed.
 */
export async function hasRoom(checkout: string, from: string, to: string): Promise<boolean> {
  const diff = await runGit(checkout, ['diff-tree', '-r', '--raw', '--no-renames', '--no-abbrev', from, to])
  const objects = [...diff.stdout.matchAll(/^:\d+ \d+ \w+ (\w+)/gm)].map(([, object]) => `${object}\n`)
  const { stdout } = await runGit(checkout, ['cat-file', '--batch-check=%(objectsize)'], { input: objects.join('') })
  // A deleted file has no object, and no size.
  const size = stdout.split('\n').reduce((sum, line) => sum + (Number(line) || 0), 0)
  const { bavail, blocks, bsize } = await statfs(checkout)
  // Some drives do not say how large they are.
  return blocks === 0 || bavail * bsize > size + SPARE_BYTES
}
