import { takeFocus } from '../ui/index.ts'
import { type ReactNode, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'

interface MemoryRowProps {
  text: string
  ageDays?: number
  /** Takes the place of the row while the person changes it. */
  renderEditor(close: () => void): ReactNode
}

/** Something remembered: a sentence and its age. A click on it lets the person change it where it stands. */
export function MemoryRow({ text, ageDays, renderEditor }: MemoryRowProps) {
  const { t } = useTranslation()
  const [isEditing, setEditing] = useState<boolean>()
  if (isEditing) return <li className="py-2">{renderEditor(() => setEditing(false))}</li>
  return (
    <li>
      <button
        // The keyboard goes on where it was before.
        ref={isEditing === false ? takeFocus : undefined}
        type="button"
        onClick={() => setEditing(true)}
        className="focus-ring -mx-2 flex min-h-control w-[calc(100%+1rem)] cursor-default items-baseline justify-between gap-4 rounded-control px-2 py-1.5 text-left transition-colors hover:bg-fg/4"
      >
        <span className="min-w-0 wrap-anywhere whitespace-pre-wrap">{text}</span>
        {ageDays !== undefined && (
          <span className="shrink-0 text-secondary text-muted tabular-nums">
            {ageDays === 0 ? t('memory.today') : t('memory.days', { count: ageDays })}
          </span>
        )}
      </button>
    </li>
  )
}
