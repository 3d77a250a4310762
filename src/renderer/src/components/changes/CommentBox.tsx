/*
 * Edits the draft of a comment on one line. Its text, saving state and error live in the session's
 * drafts under the row's key, not in the component, so a row that the virtual list drops while
 * scrolling finds them again when it is redrawn. Typing writes to those drafts; saving and
 * cancelling first give the focus back to the line.
 */
import { MAX_COMMENT_LENGTH } from '@loomdesk/ipc/constants/comment'
import { useRef } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { Button, InlineError, keepFromParents, Textarea } from '../ui/index.ts'
import { closeComment, commentDraftsOf, saveComment, writeComment } from './commentDrafts.ts'

interface CommentBoxProps {
  sessionId: string
  rowKey: string
  file: string
}

/** Where a comment on a line is written. */
export function CommentBox({ sessionId, rowKey, file }: CommentBoxProps) {
  const { t } = useTranslation()
  const box = useRef<HTMLDivElement>(null)
  // Without a draft under this key, the defaults give an empty box that isn't saving.
  const { body = '', isSaving = false, error } = useStore(commentDraftsOf(sessionId), (drafts) => drafts[rowKey]) ?? {}
  // The parent is the row drawn by ChangeLine, and its first button is the line number.
  const returnFocus = () => box.current?.parentElement?.querySelector('button')?.focus()
  const save = async () => {
    // Comes before the wait, because the box may be gone after it, and box.current would then be
    // null.
    returnFocus()
    await saveComment(sessionId, rowKey, file)
  }
  const close = () => {
    returnFocus()
    closeComment(sessionId, rowKey)
  }
  return (
    <div
      ref={box}
      // On a phone the page lies in a sheet, which Escape would close.
      data-global-shortcuts-disabled
      className="flex flex-col gap-2 border-l-2 border-accent bg-surface p-3 pl-3 sm:ml-12"
    >
      <Textarea
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- the person has just opened it
        autoFocus
        aria-label={t('changes.comment')}
        placeholder={t('changes.commentHint')}
        minRows={2}
        maxRows={12}
        maxLength={MAX_COMMENT_LENGTH}
        value={body}
        onChange={({ target }) => writeComment(sessionId, rowKey, target.value)}
        onKeyDown={(event) => {
          // The keys of the page walk through its lines.
          keepFromParents(event)
          // While an input method composes a character, Enter and Escape belong to it and must
          // neither save nor close.
          if (event.nativeEvent.isComposing) return
          if (event.key === 'Escape') close()
          if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) void save()
        }}
      />
      {error !== undefined && <InlineError>{error}</InlineError>}
      <div className="flex justify-end gap-2">
        <Button variant="secondary" onClick={close}>
          {t('common.cancel')}
        </Button>
        <Button disabled={isSaving || body.trim() === ''} onClick={() => void save()}>
          {t('changes.addComment')}
        </Button>
      </div>
    </div>
  )
}
