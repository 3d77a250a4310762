/*
 * Offers known servers that have not been added yet and installs them on request. The offer is the
 * catalog minus the servers in the shared list, so after an installation the list is reloaded and
 * the entry drops out by itself. One entry, the one for Chrome, also needs the person's consent
 * and a successful health check before its button can be used.
 */
import type { ChromeHealth, McpCatalogEntry } from '@loomdesk/ipc/areas/mcp'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { SharedReading, tellFailure, useStore } from '../../store/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Button, Checkbox, InlineError, useAttempt } from '../ui/index.ts'
import { mcpServers, reloadServers } from './mcpServers.ts'

/** The servers that the application knows and offers to add. */
const catalog = new SharedReading({
  read: () => invoke('mcp:catalogList'),
})

/** Servers that are added with one click. Those that people have are no longer offered. */
export function McpCatalog() {
  const { t } = useTranslation()
  const { value: entries = [], error } = useStore(catalog)
  const added = useStore(mcpServers, ({ value }) => value?.servers)
  // Covers a failure of the catalog alone. When the server list is not there, the card simply
  // stays empty.
  if (error !== null) return <InlineError onRetry={catalog.reload}>{error}</InlineError>
  // Until the server list has been read, added is undefined and nothing is offered, so that no
  // server appears here that people may already have. A catalog id is compared with server names,
  // which relies on an installed server being named after its id.
  const offered = entries.filter(({ id }) => added && !added.some(({ name }) => name === id))
  if (offered.length === 0) return null
  return (
    <SectionCard title={t('mcp.catalog')}>
      {offered.map((entry) => (
        <CatalogEntry key={entry.id} entry={entry} />
      ))}
    </SectionCard>
  )
}

function CatalogEntry({ entry: { id, name, version, license, requirements } }: { entry: McpCatalogEntry }) {
  const { t } = useTranslation()
  const [isConfirmed, setConfirmed] = useState(false)
  // Undefined until the first check. It holds the answer of the last check and is not refreshed on
  // its own, so the Install button for Chrome follows what was true at that time.
  const [health, setHealth] = useState<ChromeHealth['status']>()
  const isChrome = id === 'chrome-devtools-mcp'
  const { isBusy, attempt } = useAttempt()
  const check = async () => setHealth((await invoke('mcp:chromeHealth')).status)
  const install = async () => {
    // For other entries the spread of false adds nothing, so confirmedAutoConnect is sent for
    // Chrome alone.
    await invoke('mcp:catalogInstall', { id, ...(isChrome && { confirmedAutoConnect: isConfirmed }) })
    await reloadServers()
  }
  return (
    <div className="flex flex-col items-start gap-2">
      <div>
        <h3 className="font-medium">{name}</h3>
        {isChrome && <p className="text-pretty text-muted">{t('mcp.chrome')}</p>}
        <p className="text-secondary text-muted">{[version, license, ...requirements].join(' · ')}</p>
      </div>
      {isChrome && (
        <Checkbox checked={isConfirmed} onCheckedChange={setConfirmed}>
          {t('mcp.chromeConsent')}
        </Checkbox>
      )}
      <div className="flex flex-wrap items-center gap-2">
        {isChrome && (
          <Button
            variant="secondary"
            disabled={isBusy}
            onClick={() => void attempt(() => tellFailure(check(), t('mcp.notChecked')))}
          >
            {t('mcp.check')}
          </Button>
        )}
        <Button
          disabled={isBusy || (isChrome && !(isConfirmed && health === 'ready'))}
          onClick={() => void attempt(() => tellFailure(install(), t('mcp.notInstalled')))}
        >
          {t('mcp.install')}
        </Button>
        {health && <output>{t(`mcp.chromeHealth.${health}`)}</output>}
      </div>
    </div>
  )
}
