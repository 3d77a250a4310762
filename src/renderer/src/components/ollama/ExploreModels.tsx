/*
 * Draws two shelves: the models a person keeps, filtered by the query, and what a hub finds for
 * the same words. The first comes from the shared modelCatalog, and changes to it are sent through
 * invoke and published back. The second comes from useHubModels, which searches only if the source
 * supports it. Both ask stateOf whether a model is being downloaded or is installed. A kept model
 * can be downloaded at once, while one from the hub goes to onChoose first.
 */
import type { ModelSource, OllamaCatalogEntry, OllamaModel, PullProgress } from '@loomdesk/ipc/areas/ollama'
import { Check, Download, X } from 'lucide-react'
import type { ReactNode } from 'react'
import { formatTokens } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { matchesSearch } from '../../i18n/search.ts'
import { invoke } from '../../ipc/index.ts'
import { tellFailure, useStore } from '../../store/index.ts'
import { Button, Icon, IconButton, InlineError, SortableRow, Spinner } from '../ui/index.ts'
import { isSameModel } from './modelNames.ts'
import { modelCatalog } from './modelSources.ts'
import { useDelayedAnswer } from './useDelayedAnswer.ts'

interface ExploreModelsProps {
  source: ModelSource | undefined
  /** What the person looks for. Empty, all of their own list is there. */
  query: string
  models: readonly OllamaModel[]
  pulls: readonly PullProgress[]
  onPull(model: string): void
  /** Shows what is known of a model before it is loaded. */
  onChoose(name: string): void
}

/** The models that a person keeps at hand, and what a hub has besides. */
export function ExploreModels({ source, query, models, pulls, onPull, onChoose }: ExploreModelsProps) {
  const { t } = useTranslation()
  const { value: catalog = [], error } = useStore(modelCatalog)
  // Trimmed, so that spaces alone count as no query: the whole list shows, it can be sorted, and
  // the hub is not asked.
  const words = query.trim()
  const hub = useHubModels(source, words)
  const kept = catalog.filter(({ name, description = '' }) => matchesSearch(words, name, description))
  // The whole catalog in its order, not just the matches. A new order is sent as a full list of
  // names, and one made from filtered rows would lack the hidden ones.
  const names = catalog.map(({ name }) => name)
  // Reordering and removing both answer with the changed entries. Publishing them updates whatever
  // reads modelCatalog without another request. If the call fails nothing is published, so the
  // list stays as it was and the person is told.
  const change = (changed: Promise<readonly OllamaCatalogEntry[]>) =>
    void tellFailure(
      changed.then((entries) => modelCatalog.publish(entries)),
      t('ollama.catalogNotChanged'),
    )
  // Gives undefined for a model that is neither on its way nor installed. A kept row then shows
  // its download button through ??, while a hub row keeps its choose button in either case.
  const stateOf = (name: string) => {
    const pull = pulls.find(({ model }) => isSameModel(model, name))
    // Checked before the installed models, so one that is pulled again shows its percentage and
    // not the check mark.
    if (pull) return <span className="px-2 text-muted tabular-nums">{pull.percent}%</span>
    if (!models.some((model) => isSameModel(model.name, name))) return undefined
    return (
      <span className="flex items-center gap-1 px-2 text-success">
        <Icon icon={Check} size="sm" />
        {t('ollama.isInstalled')}
      </span>
    )
  }
  // The title of the hub shelf relies on source being set, which holds because useHubModels finds
  // nothing without one. The closing text needs both shelves empty, no search under way and no
  // error, so it never stands beside a spinner or an error.
  return (
    <div className="flex flex-col gap-4">
      {error !== null && <InlineError onRetry={modelCatalog.reload}>{error}</InlineError>}
      {kept.length > 0 && (
        <Shelf title={t('ollama.catalog')}>
          {kept.map(({ name, description, sizeLabel }) => (
            <SortableRow
              key={name}
              id={name}
              // Search results cannot be reordered.
              ids={words === '' ? names : []}
              handleLabel={t('ollama.moveModel', { name })}
              onReorder={(order) => change(invoke('ollama:catalogReorder', { names: order }))}
              className="py-2"
            >
              <ModelLine name={name} size={sizeLabel} description={description} />
              {stateOf(name) ?? (
                <Button
                  size="sm"
                  variant="secondary"
                  aria-label={t('ollama.downloadNamed', { name })}
                  onClick={() => onPull(name)}
                >
                  <Icon icon={Download} size="sm" />
                  <span className="max-sm:sr-only">{t('ollama.download')}</span>
                </Button>
              )}
              <IconButton
                icon={X}
                label={t('ollama.forget', { name })}
                onClick={() => change(invoke('ollama:catalogRemove', { name }))}
              />
            </SortableRow>
          ))}
        </Shelf>
      )}
      {hub.isSearching && <Spinner size="sm" label={t('ollama.searching')} />}
      {hub.error !== undefined && <InlineError>{hub.error}</InlineError>}
      {hub.found.length > 0 && (
        <Shelf title={source!.name}>
          {hub.found.map(({ name, downloads }) => (
            <li key={name} className="flex items-center gap-1 py-2 not-first:border-t not-first:border-border">
              <ModelLine
                name={name}
                description={
                  downloads === undefined ? undefined : t('ollama.downloads', { count: formatTokens(downloads) })
                }
              />
              {stateOf(name)}
              <Button
                size="sm"
                variant="secondary"
                aria-label={t('ollama.chooseNamed', { name })}
                onClick={() => onChoose(name)}
              >
                {t('ollama.choose')}
              </Button>
            </li>
          ))}
        </Shelf>
      )}
      {kept.length + hub.found.length === 0 && !hub.isSearching && hub.error === undefined && error === null && (
        <p className="text-pretty text-muted">{t(words === '' ? 'ollama.catalogEmpty' : 'ollama.nothingAtHand')}</p>
      )}
    </div>
  )
}

function Shelf({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section aria-label={title}>
      <h3 className="mb-2 font-semibold">{title}</h3>
      <ul className="rounded-block border border-border bg-surface px-2">{children}</ul>
    </section>
  )
}

function ModelLine({ name, size, description }: { name: string; size?: string; description?: string }) {
  // A flex item does not shrink below its content by default. With min-w-0 it can, so a long name
  // is cut short and the buttons keep their place; the title still tells the full name.
  return (
    <div className="min-w-0 flex-1 px-2">
      <div className="flex items-baseline gap-2">
        <span title={name} className="truncate font-medium">
          {name}
        </span>
        {size && <span className="shrink-0 text-secondary text-muted tabular-nums">{size}</span>}
      </div>
      {description && <p className="text-secondary text-pretty text-muted">{description}</p>}
    </div>
  )
}

/** What a hub has for these words. */
function useHubModels(source: ModelSource | undefined, words: string) {
  // Guards the results and the error below, so clearing the words or changing to another source
  // hides them even if an answer is still held.
  const isHub = source?.search === 'huggingface' && words !== ''
  // With a slash, the words are the name of a model, which is not searched. The last results stay.
  const key = isHub && !words.includes('/') ? words : undefined
  const answer = useDelayedAnswer(key, () => invoke('ollama:search', { query: words }))
  // An answer carries the key it was asked for. If the words are now "llama" and the answer is for
  // "lla", a search is still on: the old results stay in view, but the old error is held back.
  // With "org/model" the key is undefined, so nothing counts as searching.
  const isSearching = key !== undefined && answer?.key !== key
  return {
    found: (isHub && answer?.value) || [],
    error: isHub && !isSearching ? answer?.error : undefined,
    isSearching,
  }
}
