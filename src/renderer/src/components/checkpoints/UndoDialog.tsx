/*
 * Shows the checkpoint list of a given session in a modal that closes when the list is done.
 */
import type { DialogProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useBackToComposer } from '../sessions/useBackToComposer.ts'
import { Modal } from '../ui/index.ts'
import { CheckpointList } from './CheckpointList.tsx'

/** Over the conversation, so that the person sees what they take back. */
export function UndoDialog({ sessionId, onClose }: { sessionId: string } & DialogProps) {
  const { t } = useTranslation()
  // The list's `onDone` goes through `choosing`, a plain close does not. That difference lets the
  // focus go to the composer after a choice and back to the opener otherwise.
  const { choosing, onCloseAutoFocus } = useBackToComposer(sessionId)
  return (
    <Modal open onOpenChange={onClose} title={t('checkpoints.command')} className="max-w-160" {...{ onCloseAutoFocus }}>
      <div className="divide-y divide-border *:py-3 *:first:pt-0 *:last:pb-0">
        <CheckpointList sessionId={sessionId} onDone={choosing(onClose)} />
      </div>
    </Modal>
  )
}
