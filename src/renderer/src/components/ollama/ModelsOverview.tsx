import type { ProviderSummary } from '@loomdesk/ipc/areas/provider'
import { Plus, Server } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { nameProvider } from '../providers/index.ts'
import { Button, EmptyState, Icon } from '../ui/index.ts'
import { OpenRow } from '../ui/OpenRow.tsx'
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
  if (servers.length === 0) {
    return (
      <div className="flex items-start gap-1">
        <Icon icon={Server} size="lg" className="mt-3.5 text-subtle" />
        <EmptyState
          title={t('models.noServers')}
          description={t('models.emptyExplain')}
          action={
            <Button onClick={onAddServer}>
              <Icon icon={Plus} />
              {t('models.addServer')}
            </Button>
          }
        />
      </div>
    )
  }
  return (
    <>
      <header>
        <h2 className="text-title font-semibold">{t('nav.sections.models')}</h2>
        <p className="text-pretty text-muted">{t('models.overviewHint')}</p>
      </header>
      {servers.map(({ id, name }) => (
        <div key={id} className="rounded-block border border-border bg-surface p-4">
          <OpenRow name={nameProvider(name)} onOpen={() => onSelectProvider(id)}>
            <ServerLine providerId={id} />
          </OpenRow>
        </div>
      ))}
    </>
  )
}

function ServerLine({ providerId }: { providerId: string }) {
  const { t } = useTranslation()
  const { error, loading } = useOllamaStatus(providerId)
  return (
    <>
      {loading && <span className="text-secondary text-muted">{t('common.loading')}</span>}
      {error !== null && <span className="block text-secondary wrap-anywhere text-error">{error}</span>}
      <OllamaCardStatus providerId={providerId} />
    </>
  )
}
