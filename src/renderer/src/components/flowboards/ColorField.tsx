/*
 * Lets a person pick a colour with the browser's own field, or return to the theme's by a button
 * that appears only while a colour is set. Other notations are turned into six-digit hex for
 * display.
 */
import { RotateCcw } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { Field, IconButton, Input } from '../ui/index.ts'

interface ColorFieldProps {
  label: string
  color: string | undefined
  /** Null goes back to the colour of the theme. */
  onChange(color: string | null): void
}

export function ColorField({ label, color, onChange }: ColorFieldProps) {
  const { t } = useTranslation()
  return (
    <Field label={label} className="min-w-0 flex-1">
      <div className="flex items-center gap-1">
        <Input
          type="color"
          value={toHex(color)}
          className="min-w-8 flex-1 p-0.5"
          onChange={(event) => onChange(event.target.value)}
        />
        {color !== undefined && (
          <IconButton icon={RotateCcw} size="sm" label={t('flowboard.resetColor')} onClick={() => onChange(null)} />
        )}
      </div>
    </Field>
  )
}

/** The only form that the browser's field takes. Agents may write colours in others. */
function toHex(color = '#000000'): string {
  if (/^#[\da-f]{6}$/i.test(color)) return color
  const context = document.createElement('canvas').getContext('2d')
  if (!context) return '#000000'
  // The canvas reads `red` back as `#ff0000`. It ignores text that is no colour and keeps its
  // initial black, and a translucent colour comes back as `rgba(...)`, which also shows as black.
  context.fillStyle = color
  const known = context.fillStyle
  return known.startsWith('#') ? known : '#000000'
}
