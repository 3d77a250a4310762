/*
 * Draws a comment with its state and lets a waiting one be removed. The removal goes out through
 * IPC and nothing is changed here, so the comment stays in view until the parent passes other
 * comments.
 */
import type { LineComment } from '@loomdesk/ipc/areas/comment'
import { X } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { cn, IconButton } from '../ui/index.ts'
import { tellFailure } from '../../store/index.ts'
import { isWaiting } from './commentsOf.ts'

/**
 * className leaves the placing to the parent: ChangeLine indents the comment, ChangeList passes
 * nothing.
 */
interface CommentTextProps {
  sessionId: string
  comment: LineComment
  className?: string
}

/** What a person has said about a line. As long as the agent does not have it, it can be taken back. */
export function CommentText({ sessionId, comment, className }: CommentTextProps) {
  const { t } = useTranslation()
  const { artifactId } = comment
  // isWaiting decides both the label and the button, so a comment labelled as sent can't be
  // removed.
  return (
    <div className={cn('flex items-start gap-2 border-l-2 border-accent bg-surface py-1.5 pr-1.5 pl-3', className)}>
      <div className="min-w-0 flex-1">
        <p className="whitespace-pre-wrap wrap-anywhere">{comment.summary}</p>
        <p className="text-secondary text-muted">{t(isWaiting(comment) ? 'changes.waits' : 'changes.sent')}</p>
      </div>
      {isWaiting(comment) && (
        <IconButton
          icon={X}
          label={t('changes.removeComment')}
          onClick={() =>
            void tellFailure(invoke('comment:remove', { sessionId, artifactId }), t('changes.removeCommentFailed'))
          }
        />
      )}
    </div>
  )
}
