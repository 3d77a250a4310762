import type { UnmergedWork } from '@loomdesk/ipc/areas/worktree'
import { i18n } from '../../i18n/index.ts'

/** What a copy holds that is nowhere else, in words. Empty for a copy that can go. */
export function describeWork({ changes, commits }: UnmergedWork): string[] {
  return [
    ...(changes > 0 ? [i18n.t('copy.changes', { count: changes })] : []),
    ...(commits > 0 ? [i18n.t('copy.commits', { count: commits })] : []),
  ]
}
