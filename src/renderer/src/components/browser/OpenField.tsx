import type { PageField } from '@loomdesk/ipc/areas/browser'
import { useEffect, useRef } from 'react'
import { useTranslation } from '../../i18n/index.ts'

interface OpenFieldProps {
  field: PageField
  onFill(value: string | number): void
  onClose(): void
}

/** Opens the list or the calendar of a field in the page, as the system shows them. The field itself stays in the picture. */
export function OpenField({ field, onFill, onClose }: OpenFieldProps) {
  const { t } = useTranslation()
  const control = useRef<HTMLSelectElement & HTMLInputElement>(null)
  useEffect(() => {
    control.current?.focus({ preventScroll: true })
    try {
      control.current?.showPicker()
    } catch {
      // Browsers open the list only just after a key or a click. It opens with the next key all the same.
    }
  }, [])

  const { bounds, type, options } = field
  const shared = {
    ref: control,
    'aria-label': t('browser.page'),
    'data-global-shortcuts-disabled': true,
    className: 'pointer-events-none absolute opacity-0',
    style: { left: bounds.x, top: bounds.y, width: bounds.width, height: bounds.height },
    onBlur: onClose,
  }
  if (type !== 'select') {
    const { value, min, max, step } = field
    return (
      <input
        {...shared}
        type={type}
        defaultValue={value}
        min={min || undefined}
        max={max || undefined}
        step={step || undefined}
        onChange={(event) => onFill(event.target.value)}
      />
    )
  }
  const groups = Map.groupBy(
    options.map((option, index) => ({ ...option, index })),
    ({ group }) => group,
  )
  return (
    <select
      {...shared}
      defaultValue={options.findIndex(({ isChosen }) => isChosen)}
      onChange={(event) => {
        onFill(Number(event.target.value))
        onClose()
      }}
    >
      {[...groups].map(([group, members]) => {
        const list = members.map(({ index, label, isDisabled }) => (
          <option key={index} value={index} disabled={isDisabled}>
            {label}
          </option>
        ))
        return group ? (
          <optgroup key={group} label={group}>
            {list}
          </optgroup>
        ) : (
          list
        )
      })}
    </select>
  )
}
