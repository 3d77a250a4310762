/*
 * Lets people tick contributions and hands the ids of the ticked ones to `onConfirm`. The ticks
 * live in the dialog's own state until then. It closes itself only after the promise has resolved;
 * a failure is shown below the list and the ticks stay, so that people can try again.
 */
import type { ProjectContribution } from '@loomdesk/ipc/areas/project'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { Button, Checkbox, InlineError, Modal, useAttempt } from '../ui/index.ts'
import { summarize } from './summarize.ts'

interface CloseAnalysisDialogProps {
  /** The contributions that the document has not taken up yet. */
  contributions: readonly ProjectContribution[]
  /**
   * Gets the ids in the order in which they were ticked, or an empty list if none was. A rejection
   * keeps the dialog open.
   */
  onConfirm(picked: string[]): Promise<unknown>
  onClose(): void
}

/** Asks which contributions the document has taken up, before the analysis ends. */
export function CloseAnalysisDialog({ contributions, onConfirm, onClose }: CloseAnalysisDialogProps) {
  const { t } = useTranslation()
  const [picked, setPicked] = useState<readonly string[]>([])
  const { isBusy, error, attempt } = useAttempt()
  const confirm = () =>
    attempt(async () => {
      // Copied because the state is readonly while the callback takes a mutable array. `onClose`
      // has to come after the await, else a failure would have no dialog to appear in.
      await onConfirm([...picked])
      onClose()
    })
  return (
    <Modal
      open
      onOpenChange={onClose}
      title={t('projectDocument.closeAnalysis')}
      description={t('projectDocument.closeText')}
      footer={
        <>
          <Button variant="secondary" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button data-autofocus disabled={isBusy} onClick={() => void confirm()}>
            {t('projectDocument.closeAnalysis')}
          </Button>
        </>
      }
    >
      {contributions.length > 0 && (
        <fieldset>
          <legend className="mb-1 font-medium">{t('projectDocument.pick')}</legend>
          {contributions.map(({ id, authorName, text }) => (
            <Checkbox
              key={id}
              checked={picked.includes(id)}
              onCheckedChange={(isPicked) =>
                setPicked(isPicked ? [...picked, id] : picked.filter((other) => other !== id))
              }
            >
              <span className="min-w-0 truncate">{[authorName, summarize(text)].filter(Boolean).join(': ')}</span>
            </Checkbox>
          ))}
        </fieldset>
      )}
      {error && <InlineError className="mt-2">{error}</InlineError>}
    </Modal>
  )
}
