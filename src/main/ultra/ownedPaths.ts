import { relative, resolve, sep } from 'node:path'
import { resolveRealPath } from '@loomdesk/engine-core/access'
import type { PlanItem } from '@loomdesk/ipc/areas/plan'

/** Absent where nobody knows what a task changes. Empty where it changes nothing. */
type OwnedPaths = readonly string[] | undefined

/** Names each path as it lies in the workspace, whatever links lead there. What cannot be one stays, and is refused later. */
export function normalizeOwnedPaths(item: PlanItem, workspaceRoot: string): PlanItem {
  if (!Array.isArray(item.ownedPaths)) return item
  const root = resolveRealPath(workspaceRoot)
  const ownedPaths = item.ownedPaths.map((path) => {
    if (path === '' || /^(?:\/|[a-z]:)/i.test(path) || path.split(/[/\\]/).includes('..')) return path
    return (
      relative(root, resolveRealPath(resolve(root, path)))
        .split(sep)
        .join('/') || '.'
    )
  })
  return { ...item, ownedPaths }
}

/** What is wrong with the paths of a task, in a sentence. They may come from a file that anybody has written. */
export function checkOwnedPaths(paths: unknown): string | undefined {
  if (paths === undefined) return undefined
  if (!Array.isArray(paths)) return 'Task owned paths must be an array.'
  for (const path of paths as unknown[]) {
    if (typeof path !== 'string' || path === '' || /^(?:[/\\]|[a-z]:)/i.test(path)) {
      return `Invalid owned path "${String(path)}"; paths must be relative to the workspace.`
    }
    if (path !== '.' && path.split(/[/\\]/).some((part) => part === '' || part === '.' || part === '..')) {
      return `Invalid owned path "${path}"; empty, current and parent segments are not allowed.`
    }
  }
  return undefined
}

/** Whether two tasks may change the same files. */
export function overlap(first: OwnedPaths, second: OwnedPaths): boolean {
  const [paths, others] = [normalize(first), normalize(second)]
  if (paths === 'all' || others === 'all') return true
  return paths.some((path) =>
    others.some((other) => path === other || path.startsWith(`${other}/`) || other.startsWith(`${path}/`)),
  )
}

function normalize(paths: OwnedPaths): string[] | 'all' {
  if (!paths || paths.includes('.')) return 'all'
  return paths.map((path) => path.replaceAll('\\', '/').replace(/^\.\//, '').toLowerCase())
}
