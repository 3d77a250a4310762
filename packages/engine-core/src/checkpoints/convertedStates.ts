import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { type GitSetting, runGit, snapshotSettings } from '../git/index.ts'
import type { ExactRepository } from './exactRepository.ts'

/** Git LFS would fetch the files themselves. */
const withoutLfs: GitSetting[] = ['clean', 'smudge', 'process', 'required'].map((name) => [
  `filter.lfs.${name}`,
  name === 'required' ? 'false' : '',
])

interface Needs {
  folder: string
  exact: ExactRepository
  /** Where passing files may lie. */
  index: string
}

/** The same files, as they were on the disk and as an earlier version has kept them. Both are trees or commits. */
interface Reference {
  exact: string
  converted: string
}

/**
 * Answers the tree of a state of an earlier version as its files were on the disk. What is no change stays as in the
 * reference, and the rest is as git would write it.
 */
export async function convertState({ folder, exact, index }: Needs, state: string, reference: Reference) {
  const git = async (args: readonly string[], input?: string) => {
    const run = { index: `${index}.state`, input, settings: [...snapshotSettings, ...withoutLfs], maxBytes: Infinity }
    return (await runGit(folder, args, run)).stdout
  }
  const list = async (filter: string) => {
    const options = ['-r', '-z', '--name-only', '--no-renames', '--relative', '--ignore-submodules=all', filter]
    return (await git(['diff-tree', ...options, reference.converted, state])).split('\0').filter((path) => path !== '')
  }
  const [present, gone] = await Promise.all([list('--diff-filter=d'), list('--diff-filter=D')])
  if (present.length + gone.length === 0) return reference.exact
  const files = `${index}.files`
  const clear = () =>
    Promise.all(
      [`${index}.state`, `${index}.state.lock`, files].map((path) => rm(path, { recursive: true, force: true })),
    )
  await clear()
  const prefix = (await git(['rev-parse', '--show-prefix'])).trimEnd()
  await mkdir(join(files, prefix), { recursive: true })
  await git(['read-tree', state])
  if (present.length > 0) await git(['checkout-index', `--prefix=${files}/`, '-z', '--stdin'], present.join('\0'))
  const tree = await exact.replace(reference.exact, [...present, ...gone], files)
  await clear()
  return tree
}
