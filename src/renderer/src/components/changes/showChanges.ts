import type { Workbench } from '../../contributions/index.ts'
import { showCodeSide } from '../files/codeSide.ts'
import { changesOf } from './changesOf.ts'

/** The page takes the reading over by then. */
const READING_MS = 10_000

/** Shows beside the conversation what has changed. It is read while the page itself is still fetched. */
export function showChanges({ openPanel }: Pick<Workbench, 'openPanel'>, sessionId: string): void {
  setTimeout(
    changesOf(sessionId).subscribe(() => {}),
    READING_MS,
  )
  showCodeSide(sessionId, 'changes')
  openPanel('code')
}
