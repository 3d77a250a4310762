/*
 * Shows a provider's models with a search, a refresh button and the time of the last refresh. One
 * `ProviderModels` store feeds both the header and the rows, and each row gets the same store to
 * make its changes through. The search text is kept here but reaches the rows deferred, so the
 * field follows the keyboard while a long list catches up. Until there is a cache or an error, a
 * skeleton stands in for the rows.
 */
import { RefreshCw } from 'lucide-react'
import { memo, useDeferredValue, useState } from 'react'
import { formatDateTime } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { matchesSearch } from '../../i18n/search.ts'
import { useStore } from '../../store/index.ts'
import { formatModelPrice } from '../providers/index.ts'
import { IconButton, InlineError, SearchInput, Skeleton } from '../ui/index.ts'
import { own } from './modelFields.ts'
import { ModelRow } from './ModelRow.tsx'
import { ProviderModels } from './providerModels.ts'
import { useLastEditedModel } from './useModelDraft.ts'

/** Which of a provider's models the pickers offer, under which names, and what each costs. */
export function ProviderModelList({ providerId }: { providerId: string }) {
  const { t } = useTranslation()
  // The initializer runs once per mounting, which keeps one store across renders. A changed
  // `providerId` would therefore not be picked up: to show another provider the component has to
  // be mounted anew, for example with a `key`.
  const [models] = useState(() => new ProviderModels(providerId))
  const { cache, error } = useStore(models)
  const [isRefreshing, setRefreshing] = useState(false)
  const [search, setSearch] = useState('')
  // The flag spans the whole call, and meanwhile its text replaces the count and the time in the
  // header. The rows stay as they are, because the flag is not passed to them.
  const refresh = async () => {
    setRefreshing(true)
    await models.refresh()
    setRefreshing(false)
  }
  return (
    <div>
      {/* Stays in view, and with it what went wrong with a row far below. */}
      <div className="sticky top-0 z-10 -mx-4 -mt-3 flex flex-col gap-2 border-b border-border bg-surface px-4 py-3">
        <div className="flex items-center gap-2">
          <SearchInput
            label={t('settings.searchModels')}
            value={search}
            onChange={(event) => setSearch(event.target.value)}
            className="flex-1"
          />
          <IconButton icon={RefreshCw} label={t('settings.refreshModels')} onClick={refresh} />
        </div>
        <output className="text-secondary text-muted">
          {isRefreshing
            ? t('settings.refreshing')
            : cache &&
              describeList(t('settings.providerModelsCount', { count: cache.models.length }), cache.refreshedAt)}
          {cache && Object.values(cache.pricing).some(({ effective }) => effective) && (
            <span className="float-right max-sm:float-none max-sm:block">{t('settings.modelPricesHint')}</span>
          )}
        </output>
        {error && <InlineError>{error}</InlineError>}
      </div>
      {!cache && !error && <Skeleton className="mt-3 h-40" />}
      {/* Typing does not wait for hundreds of rows. */}
      <ModelRows models={models} search={useDeferredValue(search)} />
    </div>
  )
}

/**
 * `memo` is what makes the deferred search pay off. On a keystroke the parent renders first with
 * the previous deferred text; both properties are then unchanged and the rows are skipped. They
 * are filtered in the later render that brings the new text.
 */
const ModelRows = memo(function ModelRows({ models, search }: { models: ProviderModels; search: string }) {
  const { t } = useTranslation()
  const { cache, hidden } = useStore(models)
  // The last edited model may belong to another provider that has a model with the same id, so a
  // row compares the provider id as well before it counts as unsaved.
  const { value: edited } = useLastEditedModel()
  if (!cache) return null
  const { aliases, displayNames, contexts, pricing } = cache
  // A model is found by its id, its alias or its reported name, so it can still be looked up by
  // the id after it has been renamed.
  const matches = cache.models.filter((id) => matchesSearch(search, id, own(aliases, id), own(displayNames, id)))
  if (matches.length === 0) {
    // Tells a search without hits from a provider that has no models at all.
    const reason = cache.models.length > 0 ? 'common.nothingFound' : 'settings.noModels'
    return <p className="pt-3 text-muted">{t(reason)}</p>
  }
  return (
    <ul className="-mb-3">
      {matches.map((id) => (
        <ModelRow
          key={id}
          models={models}
          id={id}
          alias={own(aliases, id)}
          reportedName={own(displayNames, id)}
          isHidden={hidden.has(id)}
          contextWindow={own(contexts, id)?.contextWindow}
          price={formatModelPrice(own(pricing, id)?.effective)}
          isUnsaved={edited?.id === id && edited.providerId === models.providerId}
          peakUntil={own(pricing, id)?.peak && own(pricing, id)?.changesAt}
        />
      ))}
    </ul>
  )
})

/**
 * Compares with undefined instead of testing for truth, so a timestamp of 0 would still be
 * formatted. Without a time the count stands alone.
 */
function describeList(count: string, refreshedAt: number | undefined): string {
  if (refreshedAt === undefined) return count
  return `${count} · ${formatDateTime(refreshedAt)}`
}
