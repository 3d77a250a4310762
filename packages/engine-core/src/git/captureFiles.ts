import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { GitSetting } from './gitSettings.ts'
import { runGit } from './runGit.ts'
import { GitError } from './startGit.ts'

/** For states of a folder that the application keeps beside the person's own commits. */
export const snapshotSettings: readonly GitSetting[] = [
  ['user.name', 'LoomDesk'],
  ['user.email', 'loomdesk@localhost'],
  ['core.splitIndex', 'false'],
  ['core.safecrlf', 'false'],
  // One write to the disk for thousands of files.
  ['core.fsyncMethod', 'batch'],
  ['submodule.recurse', 'false'],
]

/** Where projects install packages: thousands of files, and nobody's own work. */
export const INSTALLED_FOLDERS: readonly string[] = ['node_modules', '.venv', 'venv']

/** What git cannot take in: closed files, those that are gone again, and repositories without a commit. */
const harmlessFault =
  /does not have a commit checked out$|: (?:Permission denied|No such file or directory)$|^error: unable to index file/

/**
 * Takes the files of a folder into an index as git would commit them now, ignored ones excepted, and answers their tree. Some
 * may stay as the index has them.
 */
export async function captureFiles(folder: string, index: string, except: readonly string[] = []): Promise<string> {
  const options = { index, settings: snapshotSettings }
  const leftOut = [...leaveOutInstalled(folder), ...except.map((path) => `:(exclude,literal)${path}`)]
  const add = ['add', '--all', '--ignore-errors', '--', '.', ...leftOut]
  await runGit(folder, add, options).catch((error: unknown) => {
    if (!(error instanceof GitError) || error.exitCode !== 1) throw error
    const faults = error.message.split('\n').filter((line) => /^(?:error|fatal):/.test(line))
    if (!faults.every((line) => harmlessFault.test(line))) throw error
  })
  return (await runGit(folder, ['write-tree'], options)).stdout.trim()
}

/** A new project has no ignore file yet, and an agent would wait until thousands of installed files are kept. */
export function leaveOutInstalled(folder: string): string[] {
  if (existsSync(join(folder, '.gitignore'))) return []
  return INSTALLED_FOLDERS.map((name) => `:(exclude,glob)**/${name}/**`)
}
