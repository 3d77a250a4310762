import type { ReactNode, SubmitEvent } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { Button, InlineError, useAttempt } from '../ui/index.ts'

interface MemoryFormProps {
  saveLabel?: string
  onSave(): Promise<unknown>
  deleteLabel?: string
  /** Only for what is there already. */
  onDelete?(): Promise<unknown>
  /** What was written is saved, or given up. */
  onEnd(): void
  onClose(): void
  children: ReactNode
}

/** Fields of something remembered. Escape leaves them as they are, for the next time. */
export function MemoryForm({ saveLabel, onSave, deleteLabel, onDelete, onEnd, onClose, children }: MemoryFormProps) {
  const { t } = useTranslation()
  const { error, attempt } = useAttempt()
  const finish = () => {
    onEnd()
    onClose()
  }
  const run = (work: () => Promise<unknown>) =>
    attempt(async () => {
      await work()
      finish()
    })
  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    void run(onSave)
  }
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- Escape leaves its fields
    <form
      // On a phone it can lie in a sheet, which Escape would close.
      data-global-shortcuts-disabled
      onSubmit={submit}
      onKeyDown={(event) => {
        if (event.key === 'Escape') onClose()
        if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return
        event.preventDefault()
        event.currentTarget.requestSubmit()
      }}
      className="flex flex-col gap-2"
    >
      {children}
      {error !== undefined && <InlineError>{error}</InlineError>}
      <div className="flex gap-2">
        <Button type="submit" size="sm">
          {saveLabel ?? t('common.save')}
        </Button>
        <Button variant="ghost" size="sm" onClick={finish}>
          {t('common.cancel')}
        </Button>
        {onDelete && (
          <Button variant="ghost" size="sm" className="ml-auto text-error" onClick={() => void run(onDelete)}>
            {deleteLabel ?? t('memory.delete')}
          </Button>
        )}
      </div>
    </form>
  )
}
