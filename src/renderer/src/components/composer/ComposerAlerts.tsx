import { CircleAlert } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { IconButton, InlineError } from '../ui/index.ts'

/** What went wrong, at the top of the composer. It opens by itself and leaves the focus where it is. */
export function ComposerAlerts({ messages }: { messages: readonly string[] }) {
  return (
    <div className="flex flex-col gap-2 border-b border-border px-3.5 py-2.5">
      {messages.map((message) => (
        <InlineError key={message}>{message}</InlineError>
      ))}
    </div>
  )
}

/** Shows the messages again, or hides them. */
export function AlertsButton({ open, onToggle }: { open: boolean; onToggle(): void }) {
  const { t } = useTranslation()
  return (
    <IconButton
      icon={CircleAlert}
      label={t('composer.viewAlerts')}
      aria-expanded={open}
      onClick={onToggle}
      className="text-error hover:text-error aria-expanded:bg-transparent aria-expanded:text-error"
    />
  )
}
