import type { UnmergedWork } from '@loomdesk/ipc/areas/worktree'
import { i18n } from '../../i18n/index.ts'

const NAMED_FILES = 10

/** What a copy holds that is nowhere else, in words. Empty for a copy that can go. */
export function describeWork({ changes, commits, ignored = [] }: UnmergedWork): string[] {
  return [
    ...(changes > 0 ? [i18n.t('copy.changes', { count: changes })] : []),
    ...(commits > 0 ? [i18n.t('copy.commits', { count: commits })] : []),
    ...(ignored.length > 0 ? [i18n.t('copy.ignored', { names: nameSome(ignored) })] : []),
  ]
}

/** A copy may hold thousands of them. */
function nameSome(paths: readonly string[]): string {
  return [...paths.slice(0, NAMED_FILES), ...(paths.length > NAMED_FILES ? ['…'] : [])].join(', ')
}
