/*
 * Lets a person choose the service from which a provider is made, by search, mouse or keyboard.
 * The catalogue is reduced to what can be offered here, given descriptions and joined by an entry
 * for a server of one's own. The search then filters this list and moves names that begin with the
 * text to the front. The first match is what Enter picks, and a click on a row picks that row.
 * Both hand the entry to `onPick`.
 */
import type { ProviderCatalogEntry } from '@loomdesk/ipc/areas/provider'
import { ChevronRight } from 'lucide-react'
import { useRef, useState, type KeyboardEvent } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { matchesSearch, simplifyText } from '../../i18n/search.ts'
import { isRemoteClient } from '../../ipc/index.ts'
import { Icon, SearchInput } from '../ui/index.ts'
import { isSubscription } from './providerFields.ts'

/** Always on offer, whatever the search and the catalogue say. */
const CUSTOM_ENDPOINT: ProviderCatalogEntry = {
  id: 'openai-compatible',
  name: '',
  description: '',
  family: 'openai-compatible',
  authMode: 'api-key',
}

export interface ProviderPickerProps {
  catalog: readonly ProviderCatalogEntry[]
  onPick(entry: ProviderCatalogEntry): void
}

/** The services that can be connected. Up and Down lead through them, also from the search, where Enter takes the first. */
export function ProviderPicker({ catalog, onPick }: ProviderPickerProps) {
  const { t } = useTranslation()
  const [search, setSearch] = useState('')
  const picker = useRef<HTMLDivElement>(null)
  // A catalogue entry with the custom endpoint's id is dropped, because `ownServer` is added for
  // it below. Otherwise it would be listed twice, with the same React key.
  const services = catalog
    .filter(({ id }) => id !== CUSTOM_ENDPOINT.id)
    // People sign in on the computer where the application runs.
    .filter((entry) => !isRemoteClient || !isSubscription({ entry }))
    .map((entry) => {
      const defaultValue = entry.description || URL.parse(entry.defaultBaseUrl ?? '')?.host || ''
      return { ...entry, description: t(`providerService.${entry.id}`, { defaultValue }) }
    })
  const ownServer = {
    ...CUSTOM_ENDPOINT,
    name: t('settings.customProvider'),
    description: t('settings.customProviderHint'),
  }
  // Two letters stand in many descriptions, but few names begin with them.
  const isNamed = ({ name }: ProviderCatalogEntry) => simplifyText(name).startsWith(simplifyText(search.trim()))
  const found = [...services, ownServer].filter(({ name, description }) => matchesSearch(search, name, description))
  // Splits the matches in two and keeps the catalogue's order within each half. If the search "op"
  // finds a service "Alpha" through its description and "Open" through its name, "Open" comes
  // first although it stands later in the catalogue.
  const matches = [...found.filter(isNamed), ...found.filter((entry) => !isNamed(entry))]
  const [best] = matches
  const moveFocus = (event: KeyboardEvent) => {
    // Keys other than the two arrows have no entry, so the step is undefined and they keep their
    // usual effect.
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (!step || !picker.current) return
    event.preventDefault()
    // Read from the DOM at each key press, so the controls are those now on screen, in document
    // order. At either end the index falls outside the array, as with 0 - 1 = -1, and the focus
    // stays where it is.
    const stops = [...picker.current.querySelectorAll<HTMLElement>('input, button')]
    stops[stops.indexOf(event.target as HTMLElement) + step]?.focus()
  }
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the keys are those of the controls inside
    <div ref={picker} onKeyDown={moveFocus} className="flex flex-col gap-3">
      <SearchInput
        label={t('settings.searchProviders')}
        data-autofocus
        value={search}
        onChange={(event) => setSearch(event.target.value)}
        onKeyDown={(event) => {
          // Enter picks nothing while the search is blank, although `best` may exist then: the
          // first service would be chosen without having been asked for.
          if (event.key !== 'Enter' || !search.trim() || !best) return
          // Otherwise the same key press would submit the empty form that opens.
          event.preventDefault()
          // The best match is also the top row of the list below. That list adds `ownServer` once
          // more through a `Set`, which compares by identity: if it is among the matches it keeps
          // its place there, and otherwise it comes last.
          onPick(best)
        }}
      />
      {!best && services.length > 0 && <output className="text-muted">{t('settings.noProviderFound')}</output>}
      <ul className="divide-y divide-border rounded-block border border-border bg-surface">
        {[...new Set([...matches, ownServer])].map((entry) => (
          <Choice key={entry.id} name={entry.name} description={entry.description} onPick={() => onPick(entry)} />
        ))}
      </ul>
    </div>
  )
}

function Choice({ name, description, onPick }: { name: string; description: string; onPick(): void }) {
  return (
    <li>
      <button
        type="button"
        onClick={onPick}
        className="focus-ring flex min-h-control w-full items-center gap-3 rounded-block px-4 py-2.5 text-left -outline-offset-2 transition-colors hover:bg-fg/4"
      >
        <span className="min-w-0 flex-1">
          <span className="block font-medium">{name}</span>
          <span className="block text-secondary text-muted">{description}</span>
        </span>
        <Icon icon={ChevronRight} className="text-subtle" />
      </button>
    </li>
  )
}
