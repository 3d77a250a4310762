/*
 * Lists the settings sections as rows in a navigation landmark, below a button that closes the
 * view. Nothing about the selection is held here: a click asks the workbench to open the settings
 * with that section's id, and the `section` prop decides which row is marked as the current page.
 */
import { ArrowLeft } from 'lucide-react'
import { useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { Button, Icon, ListRow } from '../ui/index.ts'
import { useSections } from './useSections.ts'

/** The way through the settings. On a phone it is their first page. */
export function SettingsSidebar({ section }: { section?: string }) {
  const { t } = useTranslation()
  const { openView, closeView } = useWorkbench()
  // Each id serves as row key, as target of `openView` and as the end of the text key
  // `settings.${id}`, so renaming one also means renaming its text.
  const sections = useSections()
  return (
    <div className="flex h-full flex-col gap-2 p-2">
      <Button variant="ghost" className="justify-start gap-2 px-2" onClick={closeView}>
        <Icon icon={ArrowLeft} />
        {t('settings.back')}
      </Button>
      <nav aria-label={t('settings.navigation')} className="min-h-0 flex-1 overflow-y-auto">
        <ul>
          {sections.map(({ id, icon }) => (
            <li key={id}>
              <ListRow
                aria-current={id === section ? 'page' : undefined}
                onClick={() => openView('settings', { section: id })}
                className="-outline-offset-2"
              >
                <Icon icon={icon} />
                {t(`settings.${id}`)}
              </ListRow>
            </li>
          ))}
        </ul>
      </nav>
    </div>
  )
}
