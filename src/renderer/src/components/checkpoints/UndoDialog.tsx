import type { DialogProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { Modal } from '../ui/index.ts'
import { CheckpointList } from './CheckpointList.tsx'

/** Over the conversation, so that the person sees what they take back. */
export function UndoDialog({ sessionId, onClose }: { sessionId: string } & DialogProps) {
  const { t } = useTranslation()
  return (
    <Modal open onOpenChange={onClose} title={t('checkpoints.command')} className="max-w-160">
      <div className="divide-y divide-border *:py-3 *:first:pt-0 *:last:pb-0">
        <CheckpointList sessionId={sessionId} onDone={onClose} />
      </div>
    </Modal>
  )
}
