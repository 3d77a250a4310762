import { useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { Button } from '../ui/index.ts'

/** Leads from the choice of a model to where models come from. */
export function ManageProviders() {
  const { t } = useTranslation()
  const { openView } = useWorkbench()
  return (
    <Button
      variant="ghost"
      className="w-full justify-start px-2 font-normal"
      onClick={() => openView('settings', { section: 'providers' })}
    >
      {t('composer.manageProviders')}
    </Button>
  )
}
