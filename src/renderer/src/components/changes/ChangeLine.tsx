import type { LineComment } from '@loomdesk/ipc/areas/comment'
import { memo } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { showHiddenCharacters } from '../ui/hiddenCharacters.ts'
import { cn } from '../ui/index.ts'
import type { LineRow } from './changeRows.ts'
import { closeComment, commentDraftsOf, openComment } from './commentDrafts.ts'
import { CommentBox } from './CommentBox.tsx'
import { CommentText } from './CommentText.tsx'

const looks = {
  add: { marker: '+', line: 'bg-success/8', mark: 'text-success' },
  del: { marker: '−', line: 'bg-error/8', mark: 'text-error' },
  context: { marker: '', line: '', mark: '' },
}

interface ChangeLineProps {
  sessionId: string
  row: LineRow
  /** What has been said about it. */
  comments: readonly LineComment[] | undefined
  canComment: boolean
  isTabStop: boolean
}

/** One line, with what people say about it. A press on it opens the place for that. */
export const ChangeLine = memo(function ChangeLine({
  sessionId,
  row: { key, parentKey, file, line, code, isAfterGap },
  comments,
  canComment,
  isTabStop,
}: ChangeLineProps) {
  const { t } = useTranslation()
  const spans = useStore(code, (colours) => colours?.get(line))
  const isWriting = useStore(commentDraftsOf(sessionId), (drafts) => drafts[key]?.isOpen ?? false)
  const { marker, line: look, mark } = looks[line.type]
  const number = line.newLine ?? line.oldLine
  const toggle = () => (isWriting ? closeComment(sessionId, key) : openComment(sessionId, key, line))
  return (
    <div
      data-row={key}
      data-file={parentKey}
      className={cn(isAfterGap && 'border-t border-dashed border-border-strong')}
    >
      {/* oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-static-element-interactions -- the button does the same */}
      <div
        data-pressable={canComment || undefined}
        className={cn('group/line flex font-mono text-code whitespace-pre-wrap', look, canComment && 'cursor-pointer')}
        onMouseDown={(event) => {
          // The second half of a double click would take the focus from the comment.
          if (canComment && event.detail > 1) event.preventDefault()
        }}
        onClick={({ detail }) => {
          // A press may also have been the end of a selection, or the second half of a double click.
          if (canComment && detail < 2 && getSelection()?.isCollapsed !== false) toggle()
        }}
      >
        <button
          type="button"
          tabIndex={isTabStop ? 0 : -1}
          disabled={!canComment}
          aria-label={t(line.type === 'del' ? 'changes.commentOnRemoved' : 'changes.commentOn', { line: number })}
          aria-expanded={isWriting}
          onClick={(event) => {
            event.stopPropagation()
            toggle()
          }}
          className="focus-ring flex w-12 shrink-0 justify-end text-muted tabular-nums select-none group-hover/line:text-fg"
        >
          {number}
        </button>
        <span aria-hidden className={cn('w-6 shrink-0 text-center select-none', mark)}>
          {marker}
        </span>
        <span className="min-w-0 flex-1 pr-3 wrap-anywhere">
          {spans?.map(({ text, className }, index) => (
            // oxlint-disable-next-line react/no-array-index-key -- a piece of a line has no other name than its place
            <span key={index} className={className}>
              {showHiddenCharacters(text.replace(/\r$/, ''))}
            </span>
          )) ?? showHiddenCharacters(line.text.replace(/\r$/, ''))}
          {line.text === '' && ' '}
        </span>
      </div>
      {comments?.map((comment) => (
        <CommentText key={comment.artifactId} sessionId={sessionId} comment={comment} className="ml-12" />
      ))}
      {isWriting && <CommentBox sessionId={sessionId} rowKey={key} file={file} />}
    </div>
  )
})
