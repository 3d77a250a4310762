import type { ProviderSummary } from '@loomdesk/ipc'
import { ChevronRight, Plus, RefreshCw } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { useModelOptions } from '../../store/index.ts'
import { Button, Icon, IconButton, InlineError } from '../ui/index.ts'
import { SectionCard } from './SectionCard.tsx'
import { useFocusOnShow } from './useFocusOnShow.ts'
import type { RefreshNotes } from './useRefreshNotes.ts'

interface ProviderListProps extends RefreshNotes {
  providers: readonly ProviderSummary[]
  /** What the person comes back from, which gets the focus: a provider, or null for a new one. */
  from?: string | null
  onAdd(): void
  onOpen(id: string): void
}

/** The configured providers, each with what its last refresh has brought. */
export function ProviderList({ providers, notes, runDiscover, from, onAdd, onOpen }: ProviderListProps) {
  const { t } = useTranslation()
  const { options } = useModelOptions()
  const countModels = (id: string) =>
    t('settings.providerModelsCount', { count: options.filter(({ providerId }) => providerId === id).length })
  const view = useFocusOnShow()
  return (
    <div ref={view} className="contents">
      <SectionCard title={t('settings.providersTitle')}>
        {providers.map(({ id, name, baseUrl }) => (
          <div key={id}>
            <div className="relative -m-2 flex items-center gap-1 rounded-control pr-2 transition-colors hover:bg-fg/4">
              {/* Its area is the whole row, below the other button. */}
              <button
                type="button"
                data-autofocus={id === from ? '' : undefined}
                onClick={() => onOpen(id)}
                className="focus-ring min-w-0 flex-1 rounded-control p-2 text-left after:absolute after:inset-0"
              >
                <span className="block truncate font-medium">{name}</span>
                <span className="block truncate text-secondary text-muted">
                  {[countModels(id), baseUrl].filter(Boolean).join(' · ')}
                </span>
              </button>
              <IconButton
                icon={RefreshCw}
                label={t('settings.refreshModelsOf', { name })}
                onClick={() => void runDiscover(id)}
                className="relative"
              />
              <Icon icon={ChevronRight} className="text-subtle" />
            </div>
            <RefreshNote note={notes[id]} />
          </div>
        ))}
      </SectionCard>
      <Button data-autofocus={from === null ? '' : undefined} className="self-start" onClick={onAdd}>
        <Icon icon={Plus} />
        {t('settings.addProvider')}
      </Button>
    </div>
  )
}

function RefreshNote({ note }: { note: RefreshNotes['notes'][string] }) {
  if (!note) return null
  return note.isError ? (
    <InlineError className="pt-3">{note.text}</InlineError>
  ) : (
    <output className="block pt-3 text-muted">{note.text}</output>
  )
}
