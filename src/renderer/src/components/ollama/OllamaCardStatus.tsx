/*
 * Sums up a server in one line: how many models it has, how many are in memory, and which
 * downloads are running or have failed. Status and running downloads come from the server's shared
 * status, while failures come from a store for all servers. Each part appears only if there is
 * something to say.
 */
import { Boxes, Download } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { Icon } from '../ui/index.ts'
import { useOllamaStatus } from './ollamaServers.ts'
import { failedPulls } from './transfers.ts'

/** What a server has, in one line. */
export function OllamaCardStatus({ providerId }: { providerId: string }) {
  const { t } = useTranslation()
  const { status, pulls } = useOllamaStatus(providerId)
  // The store holds the failures of all servers, so without the filter each card would list those
  // of the others.
  const failed = useStore(failedPulls).filter((pull) => pull.providerId === providerId)
  // Avoids an empty line. A server without a status still gets one if downloads are running or
  // have failed.
  if (!status && pulls.length === 0 && failed.length === 0) return null
  // A count of 0 models is shown, but a count of 0 loaded models is not. The model names serve as
  // keys, so a name may occur once in each list.
  return (
    <span className="flex flex-wrap items-center gap-x-3 text-secondary text-muted tabular-nums">
      {status && (
        <span className="flex items-center gap-1">
          <Icon icon={Boxes} size="sm" />
          {t('ollama.cardSummary', { count: status.modelCount })}
        </span>
      )}
      {status && status.loadedCount > 0 && (
        <span className="text-success">{t('ollama.cardLoaded', { count: status.loadedCount })}</span>
      )}
      {pulls.map(({ model, percent }) => (
        <span key={model} className="flex min-w-0 items-center gap-1">
          <Icon icon={Download} size="sm" />
          <span className="truncate">{t('ollama.cardDownloading', { name: model, percent })}</span>
        </span>
      ))}
      {failed.map(({ model }) => (
        <span key={model} className="text-error">
          {t('ollama.notDownloaded', { name: model })}
        </span>
      ))}
    </span>
  )
}
