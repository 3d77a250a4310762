/*
 * Adds a button to the turn menu that opens the models view at the server of the chosen provider.
 * It appears only if that provider is found in the list with the type 'ollama'.
 */
import { type TurnMenuEntryProps, useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { providerList } from '../providers/index.ts'
import { Button } from '../ui/index.ts'

/** Leads from the choice of a model to the server whose model is in use. */
export function ManageModels({ settings: { providerId }, onClose }: TurnMenuEntryProps) {
  const { t } = useTranslation()
  const { openView } = useWorkbench()
  // Until the list has been read it counts as empty, so the button stays away rather than
  // appearing for a provider of another type.
  const { value: providers = [] } = useStore(providerList)
  if (!providers.some(({ id, type }) => id === providerId && type === 'ollama')) return null
  return (
    <Button
      variant="ghost"
      className="w-full justify-start px-2 font-normal"
      onClick={() => {
        // Closes the menu first, so that it does not stay open over the view that follows.
        onClose()
        openView('models', { providerId })
      }}
    >
      {t('ollama.manage')}
    </Button>
  )
}
