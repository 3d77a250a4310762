import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { INSTALLED_FOLDERS, runGit } from '../git/index.ts'

/** A new project has no ignore file yet, and what it installs would bury its own files. */
const withoutInstalledPackages = `--glob=!{${INSTALLED_FOLDERS.join(',')}}`

/** In a repository, ripgrep goes by the ignore files up to its root. Elsewhere it would go by none, or by all above. */
const onlyBelow = ['--no-require-git', '--no-ignore-parent']

/** Ripgrep's options for what belongs to the project in a folder. */
export async function chooseIgnoreRules(folder: string): Promise<string[]> {
  return [
    ...(existsSync(join(folder, '.gitignore')) ? [] : [withoutInstalledPackages]),
    ...((await isPartOfRepository(folder)) ? [] : onlyBelow),
  ]
}

/**
 * Whether the ignore files of the folders above are about the project, too. They are not when nothing joins them, or when
 * they leave out the project as a whole, as in a repository that people make of their home.
 */
export async function isPartOfRepository(folder: string): Promise<boolean> {
  if (existsSync(join(folder, '.git'))) return true
  return isInRepository(dirname(folder)) && !(await isIgnored(folder))
}

function isInRepository(folder: string): boolean {
  return existsSync(join(folder, '.git')) || (dirname(folder) !== folder && isInRepository(dirname(folder)))
}

async function isIgnored(folder: string): Promise<boolean> {
  // Exit code 0: the folder is ignored. Without git, nothing is.
  return runGit(folder, ['check-ignore', '--quiet', '--no-index', '.']).then(
    () => true,
    () => false,
  )
}
