import type { ReactNode, SubmitEvent } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { Button } from './Button.tsx'
import { InlineError } from './status.tsx'
import { useAttempt } from './useAttempt.ts'
import { useLeaving } from './useLeaving.tsx'
import { SubPage } from './SubPage.tsx'

interface EditorPageProps {
  title: string
  /** Where the way back leads. */
  back: string
  action?: ReactNode
  /** Something is not saved yet: nobody leaves it behind by mistake. */
  isChanged: boolean
  /** Something is missing without which it cannot be saved. */
  isIncomplete?: boolean
  onSave(): Promise<void> | void
  onBack(): void
  /** The fields. */
  children: ReactNode
}

/** A page within a section whose fields are saved together. */
export function EditorPage(props: EditorPageProps) {
  const { title, back, action, isChanged, isIncomplete = false, onSave, onBack, children } = props
  const { t } = useTranslation()
  const { leave, question } = useLeaving(isChanged, onBack)
  const { error, attempt } = useAttempt()
  const submit = async (event: SubmitEvent<HTMLFormElement>) => {
    event.preventDefault()
    const form = event.currentTarget
    await attempt(async () => onSave())
    // In a long form, the field that is wrong may be out of sight.
    form.querySelector<HTMLElement>('[aria-invalid="true"]')?.focus()
  }
  return (
    <SubPage title={title} back={back} action={action} onBack={leave}>
      <form noValidate autoComplete="off" onSubmit={submit} className="flex flex-col gap-4">
        {children}
        {error && <InlineError>{error}</InlineError>}
        <div className="flex items-center gap-3">
          <Button type="submit" disabled={isIncomplete} variant={isChanged ? 'primary' : 'secondary'}>
            {t('common.save')}
          </Button>
          {isChanged && <span className="text-muted">{t('settings.unsaved')}</span>}
        </div>
      </form>
      {question}
    </SubPage>
  )
}
