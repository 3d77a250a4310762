/* oxlint-disable jsx-a11y/prefer-tag-over-role, jsx-a11y/click-events-have-key-events, jsx-a11y/interactive-supports-focus --
   the text field has the focus and the keys, which the browser's own lists do not allow */
import { File } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { Icon, optionLook } from '../ui/index.ts'
import type { Suggestions } from './useAutocomplete.ts'

interface SuggestionListProps {
  id: string
  suggestions: Suggestions
  active: number
  onActivate(index: number): void
  onPick(value: string): void
}

/** Stands above the text field, which keeps the focus and has the keys. */
export function SuggestionList({ id, suggestions, active, onActivate, onPick }: SuggestionListProps) {
  const { t } = useTranslation()
  return (
    <div
      id={id}
      role="listbox"
      aria-label={t(suggestions.kind === '@' ? 'composer.files' : 'composer.commandList')}
      onPointerDown={(event) => event.preventDefault()}
      className="absolute inset-x-0 bottom-full z-10 mb-2 max-h-72 animate-menu overflow-y-auto rounded-block border border-border bg-raised p-1 shadow-float"
    >
      {suggestions.options.map(({ value, hint, path }, index) => (
        <div
          key={value}
          ref={index === active ? scrollTo : undefined}
          id={`${id}-${index}`}
          role="option"
          aria-selected={index === active}
          onPointerMove={() => onActivate(index)}
          onClick={() => onPick(value)}
          className={optionLook}
        >
          {path ? <FilePath path={path} /> : <span className="font-medium">{value}</span>}
          {hint && <span className="min-w-0 truncate text-muted max-sm:whitespace-normal">{hint}</span>}
        </div>
      ))}
    </div>
  )
}

function scrollTo(row: HTMLElement | null): void {
  row?.scrollIntoView({ block: 'nearest' })
}

/** The name first, since that is what people look for. */
function FilePath({ path }: { path: string }) {
  const nameStart = path.lastIndexOf('/') + 1
  return (
    <>
      <Icon icon={File} size="sm" className="text-subtle" />
      <span className="shrink-0">{path.slice(nameStart)}</span>
      {/* Cut at its beginning, which tells the least. */}
      <span dir="rtl" className="min-w-0 truncate text-secondary text-muted">
        <bdi>{path.slice(0, Math.max(0, nameStart - 1))}</bdi>
      </span>
    </>
  )
}
