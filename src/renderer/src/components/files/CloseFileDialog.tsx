/*
 * Asks whether to save or discard a text before its file closes. Either button closes the dialog
 * and then runs its callback, while dismissing the dialog calls onClose alone, so nothing is saved
 * or discarded.
 */
import type { DialogProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { Button, Modal } from '../ui/index.ts'
import { splitPath } from './filePath.ts'

interface CloseFileDialogProps extends DialogProps {
  path: string
  onSave(): void
  onDiscard(): void
}

/** The last question before a text is gone that was not saved. */
export function CloseFileDialog({ path, onSave, onDiscard, onClose }: CloseFileDialogProps) {
  const { t } = useTranslation()
  // Returns a click handler instead of acting at once. The order is fixed: onClose comes first,
  // then the chosen work.
  const choose = (work: () => void) => () => {
    onClose()
    work()
  }
  return (
    <Modal
      open
      onOpenChange={onClose}
      title={t('files.closeTitle', { name: splitPath(path).name })}
      description={t('files.closeDescription')}
      footer={
        <>
          <Button variant="secondary" onClick={choose(onDiscard)}>
            {t('files.closeUnsaved')}
          </Button>
          <Button data-autofocus onClick={choose(onSave)}>
            {t('common.save')}
          </Button>
        </>
      }
    />
  )
}
