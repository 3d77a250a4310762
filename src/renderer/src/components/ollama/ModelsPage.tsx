/*
 * Decides between the overview of all servers and the manager of one. The list of providers is
 * read from a shared store and narrowed to the type 'ollama'. An opened server wins; otherwise a
 * single server is shown at once, and with none or several the overview appears. Going back clears
 * the opened server and lets the same rule decide again.
 */
import type { ProviderSummary } from '@loomdesk/ipc/areas/provider'
import { useState } from 'react'
import { useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { nameProvider, providerList } from '../providers/index.ts'
import { Button, InlineError, Skeleton } from '../ui/index.ts'
import { ModelsOverview } from './ModelsOverview.tsx'
import { OllamaManager } from './OllamaManager.tsx'

/** The models of the person's own servers. With one server, they are there at once. */
export function ModelsPage({ providerId }: { providerId?: string }) {
  const { openView } = useWorkbench()
  // The prop gives the first value only. From then on the choice is kept here, and undefined means
  // that none has been made.
  const [opened, setOpened] = useState(providerId)
  const { value: providers, error } = useStore(providerList)
  // Stays undefined until the list is known, which is different from an empty list: the first
  // shows a placeholder or an error, the second the overview.
  const servers = providers?.filter(({ type }) => type === 'ollama')
  // With one server and nothing opened, its id is taken. With 0 or 2 servers the result is
  // undefined, which leads to the overview.
  const shown = opened ?? (servers?.length === 1 ? servers[0]!.id : undefined)
  // The key makes React build the manager anew for another server, so typed text and the chosen
  // tab are not carried over. The way back is missing only when the sole server is the one shown,
  // since going back would lead to the same place.
  return (
    <div className="relative h-full overflow-y-auto [scrollbar-gutter:stable_both-edges]">
      <div className="@container mx-auto flex w-full max-w-188 flex-col gap-4 p-4 sm:py-6">
        {!servers && error === null && <Skeleton className="h-40" />}
        {!servers && error !== null && <InlineError onRetry={providerList.reload}>{error}</InlineError>}
        {servers && shown === undefined && (
          <ModelsOverview
            servers={servers}
            onSelectProvider={setOpened}
            onAddServer={() => openView('settings', { section: 'providers', item: 'ollama' })}
          />
        )}
        {servers && shown !== undefined && (
          <ModelsManagerCenter
            key={shown}
            providerId={shown}
            servers={servers}
            onBack={servers.length === 1 && servers[0]!.id === shown ? undefined : () => setOpened(undefined)}
          />
        )}
      </div>
    </div>
  )
}

interface ModelsManagerCenterProps {
  providerId: string
  servers: readonly ProviderSummary[]
  /** Absent while there is no other server. */
  onBack: (() => void) | undefined
}

function ModelsManagerCenter({ providerId, servers, onBack }: ModelsManagerCenterProps) {
  const { t } = useTranslation()
  // May find nothing, as an opened id can belong to a server that has since been removed or to a
  // provider of another type.
  const server = servers.find(({ id }) => id === providerId)
  // Looking the server up on each render means that a removal is noticed while the manager is
  // open, and the message then takes its place.
  return server ? (
    <OllamaManager providerId={providerId} providerName={nameProvider(server.name)} onBack={onBack} />
  ) : (
    <InlineError
      action={
        onBack && (
          <Button size="sm" variant="secondary" onClick={onBack}>
            {t('models.allServers')}
          </Button>
        )
      }
    >
      {t('models.unknownServer')}
    </InlineError>
  )
}
