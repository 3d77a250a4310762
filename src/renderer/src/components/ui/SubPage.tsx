/*
 * Puts a heading, with an optional hint and action, above the content it is given. A back button
 * and the `data-sub-page` mark on the root appear together, and only with `onBack`. The root has
 * no box of its own, so its parts are laid out by whatever holds the page.
 */
import { ArrowLeft } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { Button } from './Button.tsx'
import { Icon } from './Icon.tsx'
import { useFocusOnShow } from './useFocusOnShow.ts'

interface SubPageProps {
  title: string
  hint?: string
  /**
   * Without it `back` has no effect, since its label is drawn only in the button.
   */
  onBack?(): void
  /** Where that leads: to the providers when absent. */
  back?: string
  action?: ReactNode
  children: ReactNode
}

/** A page within a section, with the way back. */
export function SubPage({ title, hint, onBack, back, action, children }: SubPageProps) {
  const { t } = useTranslation()
  const view = useFocusOnShow()
  return (
    <div ref={view} data-sub-page={onBack && true} className="contents">
      {onBack && (
        <Button variant="ghost" className="-ml-2 self-start px-2" onClick={onBack}>
          <Icon icon={ArrowLeft} />
          {back ?? t('settings.providers')}
        </Button>
      )}
      <header className="flex items-center justify-between gap-4">
        <div>
          <h2 tabIndex={-1} className="text-title font-semibold outline-none">
            {title}
          </h2>
          {hint && <p className="text-pretty text-muted">{hint}</p>}
        </div>
        {action}
      </header>
      {children}
    </div>
  )
}
