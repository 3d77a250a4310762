/*
 * Lets a person choose between everything and a list of names. The caller owns the choice, where
 * undefined means all and an empty list means none, and this component keeps only the search text.
 * That text has two uses: it filters the rows, and it can be added as a name that the options
 * lack.
 */
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { matchesSearch } from '../../i18n/search.ts'
import { Button, Checkbox, SearchInput, Switch } from '../ui/index.ts'

interface NameChoiceProps {
  /** Names what is chosen, as "Tools". */
  label: string
  /** Says that nothing is left out. */
  allLabel: string
  searchLabel: string
  /**
   * May be empty, for instance before the options have loaded. Chosen names still get rows then.
   */
  options: readonly { name: string; description?: string | undefined }[]
  /** All when absent. */
  names: readonly string[] | undefined
  /**
   * Gets the whole new list, not the difference. Turning the switch off passes an empty list, and
   * a preset replaces the names chosen before.
   */
  onChange(names: string[] | undefined): void
  /** Names that belong together and are chosen in one go. */
  preset?: { label: string; names: string[] }
}

/** All of something, or those whose names the person picks. Names that are not among the options can be typed. */
export function NameChoice({ label, allLabel, searchLabel, options, names, onChange, preset }: NameChoiceProps) {
  const { t } = useTranslation()
  const [search, setSearch] = useState('')
  const typed = search.trim()
  // Chosen names that no option has. They need rows of their own, or they could not be unticked.
  const others = (names ?? []).filter((name) => !options.some((option) => option.name === name))
  // With the names `read` and `x` and the options `read` and `grep`, the rows are `x`, `read`,
  // `grep`. The search only hides rows, so a chosen name that does not match stays chosen.
  const all = [...others.map((name) => ({ name, description: undefined })), ...options]
  const shown = all.filter(({ name, description }) => matchesSearch(search, name, description))
  return (
    <fieldset className="flex min-w-0 flex-col gap-1.5">
      <legend className="mb-1.5 font-medium">{label}</legend>
      <label className="flex min-h-control items-center gap-2">
        <Switch checked={names === undefined} onCheckedChange={(isAll) => onChange(isAll ? undefined : [])} />
        {allLabel}
      </label>
      {names && (
        <>
          <div className="flex flex-wrap gap-2">
            <SearchInput
              label={searchLabel}
              value={search}
              onChange={({ target }) => setSearch(target.value)}
              className="grow basis-48"
            />
            {preset && (
              <Button variant="secondary" onClick={() => onChange(preset.names)}>
                {preset.label}
              </Button>
            )}
          </div>
          <div className="max-h-64 overflow-y-auto rounded-block border border-border bg-surface px-3 py-1 empty:hidden">
            {shown.map(({ name, description }) => (
              <Checkbox
                key={name}
                checked={names.includes(name)}
                onCheckedChange={(isChosen) =>
                  onChange(isChosen ? [...names, name] : names.filter((other) => other !== name))
                }
              >
                <span className="shrink-0 font-mono">{name}</span>
                <span title={description} className="truncate text-secondary text-muted">
                  {description}
                </span>
              </Checkbox>
            ))}
          </div>
          {typed !== '' && !all.some(({ name }) => name === typed) && (
            <Button
              variant="ghost"
              className="self-start"
              onClick={() => {
                // The button is absent when a row already has exactly this name, so typing cannot
                // add a name twice. Upper and lower case count as different here.
                onChange([...names, typed])
                // Clearing the search shows all rows again, with the new name among them.
                setSearch('')
              }}
            >
              {t('profiles.addName', { name: typed })}
            </Button>
          )}
        </>
      )}
    </fieldset>
  )
}
