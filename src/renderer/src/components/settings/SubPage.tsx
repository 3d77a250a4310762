/*
 * Frames a page with a focusable title, an optional hint and action, and its content. The wrapper
 * has no box of its own, so its parts are laid out directly by the parent.
 */
import { ArrowLeft } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { Button, Icon } from '../ui/index.ts'
import { useFocusOnShow } from './useFocusOnShow.ts'

interface SubPageProps {
  title: string
  hint?: string
  /**
   * Decides more than the button: only with it is `data-sub-page` set, the attribute by which
   * `SettingsPage` hides the cards beside this one. Without it the other cards stay visible.
   */
  onBack?(): void
  action?: ReactNode
  children: ReactNode
}

/** A page within the providers, with the way back to them. */
export function SubPage({ title, hint, onBack, action, children }: SubPageProps) {
  const { t } = useTranslation()
  const view = useFocusOnShow()
  return (
    <div ref={view} data-sub-page={onBack && true} className="contents">
      {onBack && (
        <Button variant="ghost" className="-ml-2 self-start px-2" onClick={onBack}>
          <Icon icon={ArrowLeft} />
          {t('settings.providers')}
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
