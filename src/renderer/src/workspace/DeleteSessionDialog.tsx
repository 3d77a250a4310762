/*
 * Asks for confirmation before a session is removed and lets the person decide about its copy. The
 * description joins a fixed sentence, one about the agent if the session's state counts as active,
 * and the caller's endings, with a space between them. The choice made in CopyOfDeleted lands in
 * removesCopy, which the confirm handler passes on to remove, and tellFailure gets the promise
 * together with the text for a failure.
 */
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { useState } from 'react'
import { isActive, useAppActions } from '../components/sessions/index.ts'
import { ConfirmModal } from '../components/ui/index.ts'
import { CopyOfDeleted } from '../components/worktrees/index.ts'
import type { DialogProps } from '../contributions/index.ts'
import { useTranslation } from '../i18n/index.ts'
import { tellFailure } from '../store/index.ts'

interface DeleteSessionDialogProps extends DialogProps {
  session: SessionSummary
  /** What ends with it, a sentence each. */
  endings: readonly string[]
}

/** The last question before a conversation is gone. Its entry stands close to the one that only archives. */
export function DeleteSessionDialog({ session, endings, onClose }: DeleteSessionDialogProps) {
  const { t } = useTranslation()
  const { remove } = useAppActions()
  // Begins as false, so confirming without touching the choice calls remove with false for the
  // copy.
  const [removesCopy, setRemovesCopy] = useState(false)
  return (
    <ConfirmModal
      open
      destructive
      onOpenChange={onClose}
      title={t('session.deleteTitle', { title: session.title })}
      description={[
        t('session.deleteDescription'),
        ...(isActive(session.state) ? [t('session.agentStops')] : []),
        ...endings,
      ].join(' ')}
      confirmLabel={t('command.deleteSession')}
      cancelLabel={t('common.cancel')}
      onConfirm={() => void tellFailure(remove(session.id, removesCopy), t('session.deleteFailed'))}
    >
      <CopyOfDeleted sessions={[session]} isRemoved={removesCopy} onChange={setRemovesCopy} />
    </ConfirmModal>
  )
}
