import { existsSync, readFileSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'

/**
 * Finds where the programs stand that git runs in a folder, or are named, if that is outside of ".git": in the folder
 * that "core.hooksPath" names, in the person's own settings, and in a repository that ".git" only refers to.
 */
export function findGitPrograms(folder: string): string[] {
  const personalSettings = [join(homedir(), '.gitconfig'), join(configHome(), 'git', 'config')]
  const workTree = findWorkTree(folder)
  const repositories = workTree === undefined ? [] : findRepositories(join(workTree, '.git'))
  const settings = [...personalSettings, ...repositories.map((repository) => join(repository, 'config'))]
  const hooks = settings.flatMap(readHooksPaths).map((path) => resolve(workTree ?? folder, path))
  return [...personalSettings, ...repositories, ...hooks]
}

function configHome(): string {
  return process.env.XDG_CONFIG_HOME || join(homedir(), '.config')
}

function findWorkTree(folder: string): string | undefined {
  if (existsSync(join(folder, '.git'))) return folder
  const parent = dirname(folder)
  return parent === folder ? undefined : findWorkTree(parent)
}

/**
 * Finds the repositories behind ".git". In a worktree or a submodule it is a file with the place of one, which may
 * share another's settings.
 */
function findRepositories(git: string): string[] {
  const place = /^gitdir: (.+)/.exec(readText(git))?.[1]
  const repository = place === undefined ? git : resolve(dirname(git), place)
  const shared = readText(join(repository, 'commondir')).trim()
  return shared === '' ? [repository] : [repository, resolve(repository, shared)]
}

function readHooksPaths(settings: string): string[] {
  const lines = readText(settings).matchAll(/(?:^|\])\s*hookspath\s*=\s*"?([^\n"#;]+)/gim)
  return Array.from(lines, ([, value = '']) => {
    const path = value
      .trim()
      .replaceAll('\\\\', '\\')
      .replace(/^~(?=\/)/, homedir())
    // Husky's own part is in there, and runs the project's hooks one folder above.
    return basename(path) === '_' ? dirname(path) : path
  })
}

/** Empty for a file that is missing, or none. Reading a pipe would never end. */
function readText(path: string): string {
  try {
    return statSync(path).isFile() ? readFileSync(path, 'utf8') : ''
  } catch {
    return ''
  }
}
