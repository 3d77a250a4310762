import { basename, dirname, resolve } from 'node:path'
import { isPathInside } from '@loomdesk/engine-shared'
import type { LinkFollower } from './linkFollower.ts'
import { parsePathPattern } from './pathRules.ts'
import type { PathRule } from './pathScope.ts'

/**
 * Finds the rules that cover a real path, those of the nearest folder first. They are kept by the folder that each is
 * about, so that a path is compared with none but its own.
 */
export function createRuleFinder(
  rules: readonly PathRule[],
  followLinks: LinkFollower,
): (realPath: string) => PathRule[] {
  const placedRules = new Map<string, PlacedRule[]>()
  const namedRules: PathRule[] = []
  for (const rule of rules) {
    if (isNamed(rule)) {
      namedRules.push(rule)
      continue
    }
    const { root, parent, depth } = parsePathPattern(rule.pattern)
    const placed = {
      rule,
      root: root === '/' ? root : followLinks(root, parent),
      depth,
      exceptions: rule.except?.map((path) => followLinks(resolve(path))) ?? [],
    }
    const key = foldCase(placed.root)
    const neighbours = placedRules.get(key)
    if (neighbours) neighbours.push(placed)
    else placedRules.set(key, [placed])
  }

  return (realPath) =>
    listFolders(realPath).flatMap((folder) => [
      ...(placedRules.get(foldCase(folder)) ?? [])
        .filter(({ depth }) => depth === 'subtree' || folder === dirname(realPath))
        .filter(({ rule, root }) => root === folder || isCaseIgnored(rule))
        .filter(({ exceptions }) => !exceptions.some((path) => isBetween(folder, path, realPath)))
        .map(({ rule }) => rule),
      ...namedRules.filter(({ pattern }) => foldCase(pattern) === foldCase(basename(folder))),
    ])
}

/** Whether a rule covers every file and folder of a name, wherever it lies. */
export function isNamed({ pattern }: Pick<PathRule, 'pattern'>): boolean {
  return !pattern.includes('/') && basename(pattern) === pattern
}

function isBetween(outer: string, folder: string, inner: string): boolean {
  return folder !== outer && isPathInside(outer, folder) && isPathInside(folder, inner)
}

interface PlacedRule {
  rule: PathRule
  root: string
  depth: 'subtree' | 'children'
  exceptions: readonly string[]
}

/** The path itself, all folders that it lies in, and the whole file system, which has several roots on Windows. */
function listFolders(path: string): string[] {
  const folders = [path]
  for (let folder = dirname(path); folder !== folders.at(-1); folder = dirname(folder)) folders.push(folder)
  return folders.at(-1) === '/' ? folders : [...folders, '/']
}

/**
 * A Mac takes ".ENV" for ".env". The real path tells them apart only until the file exists, and a rule that restricts must
 * hold before.
 */
function isCaseIgnored({ action }: PathRule): boolean {
  return process.platform === 'win32' || (process.platform === 'darwin' && action !== 'allow')
}

function foldCase(path: string): string {
  return process.platform === 'linux' ? path : path.normalize('NFD').toLowerCase()
}
