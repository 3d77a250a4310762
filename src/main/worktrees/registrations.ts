/*
 * Asks git for the worktrees of a folder and turns its machine-readable list into Registration
 * objects, passing over records without a path.
 */
import { resolveRealPath } from '@loomdesk/engine-core/access'
import { runGit } from '@loomdesk/engine-core/git'

/** What git knows of a worktree. It may be gone from the disk. */
export interface Registration {
  path: string
  /** Empty while no branch is checked out. */
  branch: string
  commit: string
  isBare: boolean
  isDetached: boolean
  isLocked: boolean
}

/** The main checkout comes first. */
export async function readRegistrations(folder: string): Promise<Registration[]> {
  const { stdout } = await runGit(folder, ['worktree', 'list', '--porcelain', '-z'])
  // With -z each field ends in a NUL and each record in one more, so two NULs divide records.
  return stdout
    .split('\0\0')
    .map((record) => record.split('\0').filter((field) => field !== ''))
    .filter((fields) => fields.length > 0)
    .map(parseRegistration)
    .filter(({ path }) => path !== '')
}

/**
 * Links are resolved first, so two spellings of one folder are equal.
 */
export function isSameFolder(path: string, other: string): boolean {
  return resolveRealPath(path) === resolveRealPath(other)
}

function parseRegistration(fields: readonly string[]): Registration {
  const read = (name: string) => fields.find((field) => field.startsWith(`${name} `))?.slice(name.length + 1) ?? ''
  // A lock may come with a reason, so both locked and locked followed by text count.
  const has = (name: string) => fields.some((field) => field === name || field.startsWith(`${name} `))
  return {
    path: read('worktree'),
    branch: read('branch').replace(/^refs\/heads\//, ''),
    commit: read('HEAD'),
    isBare: has('bare'),
    isDetached: has('detached'),
    isLocked: has('locked'),
  }
}
