/*
 * Draws one line of a provider's model list, with a button that hides or shows the model and a
 * wider one that unfolds its editor. What it displays comes in as props, while changes go to the
 * shared `models` object. The only state of its own is whether the editor is open. That editor is
 * mounted just while the row is open.
 */
import { ChevronRight, Eye, EyeOff } from 'lucide-react'
import { memo, useRef, useState } from 'react'
import { formatEnd, formatTokens } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { cn, Icon, IconButton } from '../ui/index.ts'
import { ModelEditor } from './ModelEditor.tsx'
import type { ProviderModels } from './providerModels.ts'

interface ModelRowProps {
  models: ProviderModels
  id: string
  alias?: string
  reportedName?: string
  isHidden: boolean
  /** In tokens. */
  contextWindow?: number
  /**
   * Already formatted. Without it the peak note is absent too, since that is drawn inside the
   * price.
   */
  price?: string
  /** The person has left it with something that is not saved. */
  isUnsaved: boolean
  /** ISO time. Set while the model costs more than at other hours. */
  peakUntil?: string
}

/** One model. It is drawn again only when something about it has changed, so its properties are plain values. */
export const ModelRow = memo(function ModelRow({
  models,
  id,
  alias,
  reportedName,
  isHidden,
  contextWindow,
  price,
  isUnsaved,
  peakUntil,
}: ModelRowProps) {
  const { t } = useTranslation()
  // `isUnsaved` counts only at mounting: the row then starts open, so that the unsaved edit is in
  // view. A later change of the property neither opens nor closes it.
  const [isOpen, setOpen] = useState(isUnsaved)
  const row = useRef<HTMLButtonElement>(null)
  // The person's name for the model wins over the reported one, and the id is the last resort.
  // With no alias, "Big" reported and the id "x/big", the row reads "Big" with "x/big" in small
  // type beneath. If the name equals the id, the second line is left out.
  const name = alias ?? reportedName ?? id
  return (
    // Hundreds of rows are as quick as those in view.
    <li className="-mx-4 border-b border-border py-1 pr-4 pl-2.5 [contain-intrinsic-size:auto_45px] [content-visibility:auto] last:border-b-0">
      <div className="flex items-center gap-2">
        <IconButton
          icon={isHidden ? EyeOff : Eye}
          label={t(isHidden ? 'settings.showModel' : 'settings.hideModel', { name })}
          onClick={() => void models.setHidden(id, !isHidden)}
        />
        <button
          ref={row}
          type="button"
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
          className="focus-ring flex min-h-control min-w-0 flex-1 items-center gap-3 rounded-control py-0.5 pl-1 text-left transition-colors hover:bg-fg/4"
        >
          <span className={cn('min-w-0 flex-1', isHidden && 'text-subtle')}>
            <span className="block truncate">{name}</span>
            {name !== id && <span className="block truncate font-mono text-meta text-subtle">{id}</span>}
          </span>
          {contextWindow !== undefined && (
            <span title={t('settings.modelContext')} className="text-secondary text-muted tabular-nums">
              {formatTokens(contextWindow)}
            </span>
          )}
          {price && (
            <span className="text-right text-secondary text-muted tabular-nums">
              {price}
              {peakUntil && (
                <span className="block text-meta text-warning">
                  {t('settings.peakUntil', { time: formatEnd(Date.parse(peakUntil)) })}
                </span>
              )}
            </span>
          )}
          <Icon
            icon={ChevronRight}
            size="sm"
            className={cn('text-subtle transition-transform', isOpen && 'rotate-90')}
          />
        </button>
      </div>
      {isOpen && (
        <ModelEditor
          models={models}
          id={id}
          onClose={() => {
            // Closing unmounts the editor together with the control that may have the focus.
            // Handing the focus to the row's button lets a person at the keyboard go on from the
            // same place.
            setOpen(false)
            row.current?.focus()
          }}
        />
      )}
    </li>
  )
})
