import { formatError } from '@loomdesk/engine-shared/browser'
import type { ChangedFile } from '@loomdesk/ipc/areas/git'
import { useEffect, useState } from 'react'
import type { DialogProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { Button, InlineError, Modal } from '../ui/index.ts'

/** Says what goes for good and what goes to the trash, before it does. */
export function DiscardDialog({ sessionId, onClose }: { sessionId: string } & DialogProps) {
  const { t } = useTranslation()
  const [files, setFiles] = useState<readonly ChangedFile[]>()
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<string>()
  useEffect(() => {
    invoke('git:changes', { sessionId }).then(setFiles, (reason: unknown) => setError(formatError(reason)))
  }, [sessionId])

  const discard = async () => {
    setBusy(true)
    setError(undefined)
    try {
      await invoke('git:discard', { sessionId })
      onClose()
    } catch (reason) {
      setError(formatError(reason))
      setBusy(false)
    }
  }
  const added = files?.filter(isNew).length ?? 0
  const changed = files?.filter(({ kind }) => kind !== 'added').length ?? 0
  const sentences = [
    changed > 0 && t('changes.discardChanged', { count: changed }),
    added > 0 && t('changes.discardNew', { count: added }),
    files?.length === 0 && t('changes.none'),
  ].filter((sentence) => typeof sentence === 'string')
  return (
    <Modal
      open
      onOpenChange={onClose}
      dismissible={!isBusy}
      title={t('changes.discardTitle')}
      description={files && sentences.join(' ')}
      footer={
        <>
          <Button variant="secondary" data-autofocus disabled={isBusy} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button variant="danger" disabled={isBusy || !files?.length} onClick={() => void discard()}>
            {t('changes.discardConfirm')}
          </Button>
        </>
      }
    >
      {error !== undefined && <InlineError>{error}</InlineError>}
    </Modal>
  )
}

const isNew = ({ kind }: ChangedFile) => kind === 'added' || kind === 'renamed'
