/*
 * Shows a searchable list of models, grouped by provider, and reports the one picked. The typed
 * query runs through findModels, which filters the options and puts those of a provider side by
 * side; the result is cut to maxShown and grouped again for the headings. Entries that stand in
 * place of a model appear only while the query is empty. The component keeps nothing but the
 * query: the choice belongs to the caller, who passes it back as current.
 */
import type { ModelOption } from '@loomdesk/ipc/areas/provider'
import { Command } from 'cmdk'
import { Check } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { matchesSearch } from '../../i18n/search.ts'
import { cn, Icon, optionLook } from '../ui/index.ts'
import { formatModelPrice } from './formatModelPrice.ts'
import { nameProvider } from './nameProvider.ts'

// Providers may offer thousands. Whoever wants one of the others types some of its name.
const maxShown = 100

interface ModelPickerProps {
  options: readonly ModelOption[]
  /**
   * The check mark compares by identity, so this has to be the very object from options. An equal
   * copy would still be highlighted at the start, which goes by id, but would get no mark.
   */
  current: ModelOption | undefined
  onPick(option: ModelOption): void
  /** What can be chosen in place of a model. */
  others?: readonly { label: string; isCurrent: boolean; onPick(): void }[]
}

/** The models that people can choose, with a field that searches them. */
export function ModelPicker({ options, current, onPick, others = [] }: ModelPickerProps) {
  const { t } = useTranslation()
  const [query, setQuery] = useState('')
  const found = findModels(options, query)
  // The cut comes after the grouping, so it takes whole providers from the front and may end in
  // the middle of one. With 250 found, 100 are shown and the line below the list counts the other
  // 150.
  const shown = found.slice(0, maxShown)
  // The filter of cmdk is switched off because the items are already filtered here; left on, it
  // would match the query against the ids in value and hide models found by their label.
  return (
    <Command
      shouldFilter={false}
      loop
      label={t('composer.models')}
      defaultValue={current && idOf(current)}
      className="flex min-h-0 flex-col"
    >
      <Command.Input
        value={query}
        onValueChange={setQuery}
        placeholder={t('settings.searchModels')}
        className="h-control-lg shrink-0 border-b border-border bg-transparent px-3 text-field outline-none"
      />
      <Command.List
        label={t('composer.models')}
        className={cn(
          'min-h-0 overflow-y-auto p-1',
          found.length === 0 && (query !== '' || others.length === 0) && 'hidden',
        )}
      >
        {query === '' &&
          others.map(({ label, isCurrent, onPick: pickOther }) => (
            <Command.Item key={label} value={label} onSelect={pickOther} className={optionLook}>
              <span className="min-w-0 flex-1 truncate">{label}</span>
              {isCurrent && <Icon icon={Check} className="text-accent" />}
            </Command.Item>
          ))}
        {[...Map.groupBy(shown, ({ providerId }) => providerId)].map(([providerId, models]) => (
          <Command.Group key={providerId} heading={nameProvider(models[0]!.providerName)}>
            {models.map((option) => (
              <Command.Item
                key={idOf(option)}
                value={idOf(option)}
                onSelect={() => onPick(option)}
                className={optionLook}
              >
                <span className="min-w-0 flex-1 truncate">{option.label}</span>
                {option.remoteHost !== undefined && (
                  <span
                    title={t('ollama.runsElsewhere', { host: option.remoteHost })}
                    className="text-secondary text-warning"
                  >
                    {option.remoteHost}
                  </span>
                )}
                {option.lacksTools && (
                  <span title={t('ollama.knowsNoTools')} className="text-secondary whitespace-nowrap text-warning">
                    {t('ollama.noTools')}
                  </span>
                )}
                <span title={t('settings.modelPricesHint')} className="text-secondary text-muted tabular-nums">
                  {formatModelPrice(option.pricing)}
                </span>
                {option === current && <Icon icon={Check} className="text-accent" />}
              </Command.Item>
            ))}
          </Command.Group>
        ))}
      </Command.List>
      {/* A list of options may hold nothing else. */}
      {found.length === 0 && <p className="px-3 py-2 text-muted">{t('common.nothingFound')}</p>}
      {found.length > maxShown && (
        <p className="border-t border-border px-3 py-2 text-muted">
          {t('composer.moreModels', { count: found.length - maxShown })}
        </p>
      )}
    </Command>
  )
}

function idOf({ providerId, modelId }: ModelOption): string {
  // The provider is part of it because two providers may offer the same model id. It serves as the
  // React key and as the value by which cmdk tells items apart, so it has to be unique among the
  // options.
  return `${providerId}/${modelId}`
}

/** The models whose names contain all words of the query. Those of a provider stay together. */
function findModels(options: readonly ModelOption[], query: string): ModelOption[] {
  const found = options.filter(({ label, modelId, providerName }) => matchesSearch(query, providerName, label, modelId))
  // Map.groupBy keeps the order in which providers first appear and the order of the models within
  // each: a1, b1, a2 becomes a1, a2, b1.
  return [...Map.groupBy(found, ({ providerId }) => providerId).values()].flat()
}
