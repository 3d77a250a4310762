/*
 * Lets people find an icon and hands its id to the parent, which owns the chosen one. The picker
 * itself knows only whether its popover is open. The search inside keeps the text, the collection
 * and how many results are drawn, and derives the results anew on each render.
 */
import { type FlowboardIconCollection, searchFlowboardIcons } from '@loomdesk/ipc/constants/flowboardIcons'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { Button, Field, Popover, PopoverContent, PopoverTrigger, SearchInput, SegmentedControl } from '../ui/index.ts'
import { FlowboardIcon } from './FlowboardIcon.tsx'

/**
 * Limits how many icons are drawn at once. It divides by both 8 and 6, the column counts of the
 * grid, so a full page leaves no gap in its last row.
 */
const PAGE_SIZE = 48

interface IconPickerProps {
  /**
   * Undefined while there is none, which also hides the button for removing it.
   */
  icon: string | undefined
  /** Null takes it away. */
  onChange(icon: string | null): void
}

export function IconPicker({ icon, onChange }: IconPickerProps) {
  const { t } = useTranslation()
  // Controlled from here so that a choice can close the popover, which clicking an icon would not
  // do by itself.
  const [isOpen, setOpen] = useState(false)
  // Shared by the search and the button for removing, which passes null while the popover is
  // usually closed already; closing again does no harm.
  const choose = (chosen: string | null) => {
    onChange(chosen)
    setOpen(false)
  }
  return (
    <Field label={t('flowboard.icon')}>
      <div className="flex gap-2">
        <Popover open={isOpen} onOpenChange={setOpen}>
          <PopoverTrigger asChild>
            <Button variant="secondary" className="flex-1">
              {icon && <FlowboardIcon id={icon} size={16} />}
              {t(icon ? 'flowboard.changeIcon' : 'flowboard.chooseIcon')}
            </Button>
          </PopoverTrigger>
          <PopoverContent aria-label={t('flowboard.icon')} align="end" className="w-80">
            <IconSearch onChoose={choose} />
          </PopoverContent>
        </Popover>
        {icon && (
          <Button variant="secondary" onClick={() => choose(null)}>
            {t('flowboard.removeIcon')}
          </Button>
        )}
      </div>
    </Field>
  )
}

function IconSearch({ onChoose }: { onChoose(icon: string): void }) {
  const { t } = useTranslation()
  const [query, setQuery] = useState('')
  // `all` exists only for the control, which needs a value for each option. The search gets
  // undefined in its place.
  const [collection, setCollection] = useState<FlowboardIconCollection | 'all'>('all')
  // Counts up by pages. With 100 results, 48 are shown, then 96, then the limit is 144: the slice
  // ends at 100 and the button for more disappears.
  const [shown, setShown] = useState(PAGE_SIZE)
  const found = searchFlowboardIcons(query, collection === 'all' ? undefined : collection)
  return (
    <>
      <SearchInput
        label={t('flowboard.searchIcon')}
        value={query}
        onChange={(event) => {
          setQuery(event.target.value)
          // A new search begins with one page again; otherwise a limit raised earlier would draw
          // just as many icons for the new results.
          setShown(PAGE_SIZE)
        }}
      />
      <SegmentedControl
        label={t('flowboard.iconCollection')}
        className="my-2"
        value={collection}
        onValueChange={(chosen) => {
          setCollection(chosen)
          // The same holds for another collection, while the text searched for stays.
          setShown(PAGE_SIZE)
        }}
        options={[
          { value: 'all', label: t('flowboard.allIcons') },
          { value: 'ph', label: t('flowboard.lineIcons') },
          { value: 'fluent-emoji-flat', label: t('flowboard.colourIcons') },
        ]}
      />
      <div className="grid max-h-60 grid-cols-8 overflow-y-auto pointer-coarse:grid-cols-6">
        {found.slice(0, shown).map(({ id, name }) => (
          <button
            key={id}
            type="button"
            aria-label={name}
            title={name}
            className="focus-ring grid h-control place-items-center rounded-control -outline-offset-2 hover:bg-fg/8"
            onClick={() => onChoose(id)}
          >
            <FlowboardIcon id={id} size={20} />
          </button>
        ))}
      </div>
      {found.length === 0 && <p className="text-muted">{t('flowboard.noIcon')}</p>}
      {found.length > shown && (
        <Button variant="ghost" size="sm" className="mt-1 w-full" onClick={() => setShown(shown + PAGE_SIZE)}>
          {t('flowboard.moreIcons')}
        </Button>
      )}
    </>
  )
}
