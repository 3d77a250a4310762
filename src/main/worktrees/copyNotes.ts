import { runGit } from '@loomdesk/engine-core/git'
import { splitList } from '../git/index.ts'
import { unlessRefused } from './findPlace.ts'

/**
 * What is known of a copy: the commit from which it began, the last commit by which it went to the person's branch with the
 * files it had then, and the files in conflict.
 */
type CopyNote = 'base' | 'conflicts' | 'taken'

/** Writes a note into the settings of the repository, from where git removes it with the branch. */
export async function writeCopyNote(checkout: string, branch: string, note: CopyNote, value: string): Promise<void> {
  await runGit(checkout, ['config', '--local', toKey(branch, note), value])
}

export async function readCopyNote(checkout: string, branch: string, note: CopyNote): Promise<string | undefined> {
  return (await unlessRefused(runGit(checkout, ['config', '--local', '--get', toKey(branch, note)])))?.stdout.trimEnd()
}

/** What is noted of all copies, by their branches. */
export async function listCopyNotes(checkout: string, note: CopyNote): Promise<Map<string, string>> {
  const pattern = `^branch\\..+\\.loomdesk-${note}$`
  const found = await unlessRefused(runGit(checkout, ['config', '--local', '-z', '--get-regexp', pattern]))
  const entries = splitList(found?.stdout ?? '').map((entry): [string, string] => {
    const end = entry.indexOf('\n')
    return [entry.slice('branch.'.length, end - `.loomdesk-${note}`.length), entry.slice(end + 1)]
  })
  return new Map(entries)
}

const toKey = (branch: string, note: CopyNote) => `branch.${branch}.loomdesk-${note}`
