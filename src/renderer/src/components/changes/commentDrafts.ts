import { formatError } from '@loomdesk/engine-shared/browser'
import { invoke } from '../../ipc/index.ts'
import { newId, Store, storePerKey } from '../../store/index.ts'
import type { DiffLine } from '../chat/chatEvent.ts'

/** What a person is writing about a line. */
export interface CommentDraft {
  /** The comment keeps it, so that one that is sent again is there once. */
  commentId: string
  body: string
  /** As the person saw it when they began to write, whatever stands in its place by now. */
  line: DiffLine
  isOpen: boolean
  isSaving?: boolean
  error?: string
}

/** What the person writes about lines of a session, by the key of the line. It stays while the page scrolls and changes. */
export const commentDraftsOf = storePerKey(() => new Store<Readonly<Record<string, CommentDraft>>>({}))

export function openComment(sessionId: string, key: string, line: DiffLine): void {
  const drafts = commentDraftsOf(sessionId)
  const draft = drafts.getState()[key] ?? { commentId: newId(), body: '' }
  drafts.set({ ...drafts.getState(), [key]: { ...draft, line, isOpen: true } })
}

/** What has been written stays. */
export function closeComment(sessionId: string, key: string): void {
  change(sessionId, key, { isOpen: false })
}

export function writeComment(sessionId: string, key: string, body: string): void {
  change(sessionId, key, { body })
}

export async function saveComment(sessionId: string, key: string, file: string): Promise<void> {
  const draft = commentDraftsOf(sessionId).getState()[key]
  if (!draft || draft.isSaving || draft.body.trim() === '') return
  const { line } = draft
  change(sessionId, key, { isSaving: true, error: undefined })
  try {
    await invoke('session:artifactComment', {
      sessionId,
      commentId: draft.commentId,
      file,
      line: line.newLine ?? line.oldLine ?? 1,
      body: draft.body,
      code: line.text.slice(0, 1000),
      ...(line.type === 'del' && { isRemoved: true }),
    })
    const { [key]: _, ...others } = commentDraftsOf(sessionId).getState()
    commentDraftsOf(sessionId).set(others)
  } catch (error) {
    change(sessionId, key, { isSaving: false, error: formatError(error) })
  }
}

function change(sessionId: string, key: string, fields: Partial<CommentDraft>): void {
  const drafts = commentDraftsOf(sessionId)
  const draft = drafts.getState()[key]
  if (draft) drafts.set({ ...drafts.getState(), [key]: { ...draft, ...fields } })
}
