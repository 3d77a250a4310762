/*
 * Offers the section colours as swatches, led by one whose value is undefined, so that taking a
 * colour away runs through the same onChange as choosing one. The caller holds the chosen value.
 */
import { SwatchPicker } from '../../components/ui/SwatchPicker.tsx'
import { useTranslation } from '../../i18n/index.ts'
import { SECTION_COLORS } from './sectionColors.ts'

interface ColorSwatchPickerProps {
  value: string | undefined
  onChange(value: string | undefined): void
}

/** The colours for folders and sections, and none. */
export function ColorSwatchPicker({ value, onChange }: ColorSwatchPickerProps) {
  const { t } = useTranslation()
  const swatches = [
    { value: undefined, label: t('sidebar.color.none') },
    ...SECTION_COLORS.map((color) => ({ value: color.value, label: t(color.nameKey) })),
  ]
  return <SwatchPicker {...{ value, swatches, onChange }} />
}
