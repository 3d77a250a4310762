import { lstatSync } from 'node:fs'
import { join } from 'node:path'
import { runGit } from '@loomdesk/engine-core/git'
import { splitList } from '../git/index.ts'
import { unlessRefused } from './findPlace.ts'

/** How many names go into one command, which are enough for a person. */
const CHUNK = 100

interface Merge {
  /** What is merged: a branch or a commit. */
  source: string
  /** What comes of it, where that is known already. */
  tree?: string | undefined
  /** What the files hold that are there. The last commit, unless given. */
  current?: string
}

/**
 * Answers what lies where a merge is going to write a file, and is not tracked. Git takes ignored files for worthless: it
 * overwrites them, and deletes a whole folder of them where a file is to go.
 */
export async function findOverwritten(checkout: string, { source, tree, current = 'HEAD' }: Merge): Promise<string[]> {
  let added = await listFiles(checkout, 'A', current, tree ?? source)
  if (tree === undefined) {
    const base = (await unlessRefused(runGit(checkout, ['merge-base', 'HEAD', source])))?.stdout.trim()
    // What the checkout has deleted since does not come back, unless the source has changed it.
    const changed = base === undefined ? undefined : new Set(await listFiles(checkout, 'd', base, source))
    added = added.filter((path) => changed?.has(path) ?? true)
  }
  const obstacles = [...new Set(added.flatMap((path) => findObstacle(checkout, path) ?? []))]
  for (let at = 0; at < obstacles.length; at += CHUNK) {
    // On disks that take both for the same, a file may have its name in other letters.
    const paths = obstacles.slice(at, at + CHUNK).map((path) => `:(literal,icase)${path}`)
    const list = ['ls-files', '--others', '--directory', '--no-empty-directory', '-z', '--', ...paths]
    const untracked = splitList((await runGit(checkout, list)).stdout)
    if (untracked.length > 0) return untracked
  }
  return []
}

async function listFiles(checkout: string, kinds: string, from: string, to: string): Promise<string[]> {
  const options = ['-r', '-z', '--no-renames', '--name-only', `--diff-filter=${kinds}`]
  return splitList((await runGit(checkout, ['diff-tree', ...options, from, to, '--'])).stdout)
}

/** What has the path of a file already, or is no folder where the file needs one. */
function findObstacle(checkout: string, path: string): string | undefined {
  for (let end = path.indexOf('/'); ; end = path.indexOf('/', end + 1)) {
    const part = end === -1 ? path : path.slice(0, end)
    const entry = lstatSync(join(checkout, part), { throwIfNoEntry: false })
    if (!entry) return undefined
    if (end === -1 || !entry.isDirectory()) return part
  }
}
