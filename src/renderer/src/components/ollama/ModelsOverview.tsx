/*
 * Lists the servers, each as a row that opens it, or invites the person to add one if there are
 * none. Every row reads the status of its own server, so a slow or failing server does not hold
 * back the others. The choice of a server goes to the caller through onSelectProvider.
 */
import type { ProviderSummary } from '@loomdesk/ipc/areas/provider'
import { Plus, Server } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { nameProvider } from '../providers/index.ts'
import { Button, EmptyState, Icon } from '../ui/index.ts'
import { OpenRow } from '../ui/OpenRow.tsx'
import { useFocusOnShow } from '../ui/useFocusOnShow.ts'
import { OllamaCardStatus } from './OllamaCardStatus.tsx'
import { useOllamaStatus } from './ollamaServers.ts'

interface ModelsOverviewProps {
  servers: readonly ProviderSummary[]
  onSelectProvider(id: string): void
  onAddServer(): void
}

/** The servers of the person, each with what it has. */
export function ModelsOverview({ servers, onSelectProvider, onAddServer }: ModelsOverviewProps) {
  const { t } = useTranslation()
  // Both branches below attach this ref, so the focus has a container to work in with or without
  // servers.
  const view = useFocusOnShow()
  // Expects a list that has been read: an empty one is taken to mean that there are no servers,
  // not that they are still loading.
  if (servers.length === 0) {
    return (
      <div ref={view} className="flex items-start gap-1">
        <Icon icon={Server} size="lg" className="mt-3.5 text-subtle" />
        <EmptyState
          title={t('models.noServers')}
          description={t('models.emptyExplain')}
          action={
            <Button data-autofocus onClick={onAddServer}>
              <Icon icon={Plus} />
              {t('models.addServer')}
            </Button>
          }
        />
      </div>
    )
  }
  // Only the first row is marked for the focus, by its index of 0; the empty state marks its
  // button with data-autofocus instead.
  return (
    <div ref={view} className="contents">
      {/* Its heading, the name of the section, stands above the page. */}
      <p className="text-pretty text-muted">{t('models.overviewHint')}</p>
      {servers.map(({ id, name }, index) => (
        <div key={id} className="rounded-block border border-border bg-surface p-4">
          <OpenRow name={nameProvider(name)} isFocusedFirst={index === 0} onOpen={() => onSelectProvider(id)}>
            <ServerLine providerId={id} />
          </OpenRow>
        </div>
      ))}
    </div>
  )
}

/**
 * A component of its own because the status comes from a hook, and hooks may not be called inside
 * the loop over the servers.
 */
function ServerLine({ providerId }: { providerId: string }) {
  const { t } = useTranslation()
  const { error, loading } = useOllamaStatus(providerId)
  // The three parts do not exclude each other. An error can stand above downloads that
  // OllamaCardStatus still knows of.
  return (
    <>
      {loading && <span className="text-secondary text-muted">{t('common.loading')}</span>}
      {error !== null && <span className="block text-secondary wrap-anywhere text-error">{error}</span>}
      <OllamaCardStatus providerId={providerId} />
    </>
  )
}
