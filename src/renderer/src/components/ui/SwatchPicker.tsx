/*
 * Shows a row of round buttons, one for each colour, and marks the chosen one with a tick. The
 * choice belongs to the caller: a press only reports the swatch's value, and the tick moves when
 * `value` comes back changed.
 */
import { Check } from 'lucide-react'
import { cn } from './cn.ts'
import { Icon } from './Icon.tsx'

interface SwatchPickerProps<Value extends string | null | undefined> {
  value: Value
  /** A colour and its name. One without a colour stands for none. */
  swatches: readonly { value: Value; label: string }[]
  /** The sign of the chosen one, on dark colours. */
  isDark?: boolean
  onChange(value: Value): void
}

/**
 * Labels serve as keys too, so no two swatches may share one.
 */
export function SwatchPicker<Value extends string | null | undefined>({
  value,
  swatches,
  isDark = false,
  onChange,
}: SwatchPickerProps<Value>) {
  return (
    <div className="flex flex-wrap gap-2 pointer-coarse:gap-6">
      {swatches.map((swatch) => {
        // The comparison is strict: a `value` of undefined does not choose a swatch whose value is
        // null, though both are drawn with a dashed border.
        const isChosen = swatch.value === value
        return (
          <button
            key={swatch.label}
            type="button"
            title={swatch.label}
            aria-label={swatch.label}
            aria-pressed={isChosen}
            onClick={() => onChange(swatch.value)}
            style={{ background: swatch.value ?? undefined }}
            className={cn(
              'focus-ring touch-target grid size-6 place-items-center rounded-full border',
              !swatch.value && 'border-dashed border-border-strong text-muted',
              swatch.value && cn('border-fg/20', isDark ? 'text-[white]' : 'text-[#14202f]'),
            )}
          >
            {isChosen && <Icon icon={Check} size="sm" />}
          </button>
        )
      })}
    </div>
  )
}
