/*
 * Reads the session's changed files when it opens, counts them for the warning, and discards on
 * confirmation. The request to discard carries the session alone, so the list serves the wording
 * and the state of the button, and does not select files. Both failing steps report into the same
 * error line.
 */
import { formatError } from '@loomdesk/engine-shared/browser'
import type { ChangedFile } from '@loomdesk/ipc/areas/git'
import { useEffect, useState } from 'react'
import type { DialogProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { Button, InlineError, Modal, useAttempt } from '../ui/index.ts'

/** Says what goes for good and what goes to the trash, before it does. */
export function DiscardDialog({ sessionId, onClose }: { sessionId: string } & DialogProps) {
  const { t } = useTranslation()
  const [files, setFiles] = useState<readonly ChangedFile[]>()
  const [unreadable, setUnreadable] = useState<string>()
  // An error of the attempt takes precedence, and the failure to read the files shows as long as
  // the attempt has none.
  const { isBusy, error = unreadable, attempt } = useAttempt()
  useEffect(() => {
    invoke('git:changes', { sessionId }).then(setFiles, (reason: unknown) => setUnreadable(formatError(reason)))
  }, [sessionId])

  const discard = () =>
    attempt(async () => {
      // The dialog closes after the answer, so a rejected request leaves it open.
      await invoke('git:discard', { sessionId })
      onClose()
    })
  // A renamed file counts in both sentences, as it is new under one path and gone from another.
  // One modified, one added and one renamed file give 2 changed and 2 new.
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
