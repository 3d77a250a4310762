import { Check } from 'lucide-react'
import { cn, Icon } from '../../components/ui/index.ts'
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
  return (
    <div className="flex flex-wrap gap-2 pointer-coarse:gap-6">
      {swatches.map((swatch) => {
        const isChosen = swatch.value === value
        return (
          <button
            key={swatch.label}
            type="button"
            title={swatch.label}
            aria-label={swatch.label}
            aria-pressed={isChosen}
            onClick={() => onChange(swatch.value)}
            style={{ background: swatch.value }}
            className={cn(
              'focus-ring touch-target grid size-6 place-items-center rounded-full border',
              swatch.value ? 'border-fg/20 text-[#14202f]' : 'border-dashed border-border-strong text-muted',
            )}
          >
            {isChosen && <Icon icon={Check} size="sm" />}
          </button>
        )
      })}
    </div>
  )
}
