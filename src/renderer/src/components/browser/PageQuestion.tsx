import type { PageDialog } from '@loomdesk/ipc/areas/browser'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { Button, Input } from '../ui/index.ts'

interface PageQuestionProps {
  dialog: PageDialog
  /** Whose page it is, for example "example.com". */
  host: string
  onAnswer(accept: boolean, text?: string): void
}

/** What a page says or asks. It stands still until the person answers, and the rest of the window does not. */
export function PageQuestion({ dialog: { type, message, defaultPrompt }, host, onAnswer }: PageQuestionProps) {
  const { t } = useTranslation()
  const [text, setText] = useState(defaultPrompt)
  const isLeaving = type === 'beforeunload'
  return (
    <div
      role="alertdialog"
      aria-label={host}
      aria-describedby="page-question"
      className="absolute top-2 left-1/2 z-10 w-[min(400px,calc(100%-16px))] -translate-x-1/2 rounded-dialog border border-border bg-raised p-4 shadow-float"
    >
      <form
        className="flex flex-col gap-3"
        onSubmit={(event) => {
          event.preventDefault()
          onAnswer(true, type === 'prompt' ? text : undefined)
        }}
      >
        <p className="font-semibold">{isLeaving ? t('browser.leave') : host}</p>
        <p id="page-question" className="max-h-60 overflow-y-auto break-words whitespace-pre-wrap">
          {isLeaving ? t('browser.leaveText') : message}
        </p>
        {type === 'prompt' && (
          <Input aria-label={t('browser.answer')} value={text} onChange={(event) => setText(event.target.value)} />
        )}
        <div className="flex justify-end gap-2">
          {type !== 'alert' && (
            <Button variant="secondary" onClick={() => onAnswer(false)}>
              {t('browser.cancel')}
            </Button>
          )}
          <Button type="submit">{t('browser.ok')}</Button>
        </div>
      </form>
    </div>
  )
}
