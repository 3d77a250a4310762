/*
 * Puts a separator and a slider bound to the `ui.zoom` setting into a menu. The value is a factor
 * shown as a rounded percentage: 1.1 reads "110 %". It is handed to the setting on confirmation.
 */
import { UI_ZOOM } from '@loomdesk/ipc/constants/zoom'
import { ZoomIn } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { useConfigValue } from '../../store/index.ts'
import { DropdownMenuSeparator, DropdownMenuSlider } from '../ui/index.ts'

/** How large the interface is, as the last entry of a menu. */
export function ZoomSlider() {
  const { t } = useTranslation()
  const [zoom, setZoom] = useConfigValue('ui.zoom', 1)
  return (
    <>
      <DropdownMenuSeparator />
      <DropdownMenuSlider
        icon={ZoomIn}
        label={t('settings.uiZoom')}
        {...UI_ZOOM}
        value={zoom}
        format={(factor) => `${Math.round(factor * 100)} %`}
        onConfirm={setZoom}
      />
    </>
  )
}
