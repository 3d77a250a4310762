import { ArrowLeft } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import type { SettingsSidebarProps } from '../../workspace/index.ts'
import { Button, cn, Icon } from '../ui/index.ts'
import { SECTIONS } from './sections.ts'

/** The way through the settings. On a phone it is their first page. */
export function SettingsSidebar({ section, onSectionChange, onBack }: SettingsSidebarProps) {
  const { t } = useTranslation()
  return (
    <div className="flex h-full flex-col gap-2 p-2">
      <Button variant="ghost" className="justify-start gap-2 px-2" onClick={onBack}>
        <Icon icon={ArrowLeft} />
        {t('settings.back')}
      </Button>
      <nav aria-label={t('settings.navigation')} className="min-h-0 flex-1 overflow-y-auto">
        <ul>
          {SECTIONS.map(({ id, icon }) => (
            <li key={id}>
              <button
                type="button"
                aria-current={id === section ? 'page' : undefined}
                onClick={() => onSectionChange(id)}
                className={cn(
                  'focus-ring flex h-control w-full items-center gap-2 rounded-control px-2 -outline-offset-2 transition-colors',
                  id === section ? 'bg-fg/8 font-medium' : 'text-muted hover:bg-fg/6 hover:text-fg',
                )}
              >
                <Icon icon={icon} />
                {t(`settings.${id}`)}
              </button>
            </li>
          ))}
        </ul>
      </nav>
    </div>
  )
}
