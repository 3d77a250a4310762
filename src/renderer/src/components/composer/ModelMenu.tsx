import type { ModelOption } from '@loomdesk/ipc/areas/provider'
import { Command } from 'cmdk'
import { Check, ChevronDown } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { matchesSearch } from '../../i18n/search.ts'
import { formatModelPrice, nameProvider, reloadModelOptions, useModelOptions } from '../providers/index.ts'
import { Button, cn, Icon, optionLook, Popover, PopoverContent, PopoverTrigger } from '../ui/index.ts'
import { findModel, type ComposerSettings } from './turnSettings.ts'

interface ModelMenuProps {
  settings: ComposerSettings
  onOpenProviders(): void
}

export function ModelMenu({ settings, onOpenProviders }: ModelMenuProps) {
  const { t } = useTranslation()
  const { options } = useModelOptions()
  const [open, setOpen] = useState(false)
  const { providerId, modelId } = settings
  const current = findModel(options, providerId, modelId)
  const name = current?.label ?? modelId
  return (
    <Popover
      open={open}
      onOpenChange={(next) => {
        setOpen(next)
        const isOutdated = options.some(({ pricingChangesAt = '' }) => Date.parse(pricingChangesAt) <= Date.now())
        if (next && isOutdated) void reloadModelOptions()
      }}
    >
      <PopoverTrigger asChild>
        <Button
          variant="ghost"
          size="sm"
          aria-label={name ? t('composer.model', { model: name }) : undefined}
          className="min-w-0 shrink"
        >
          <span className="truncate">{name ?? t('composer.chooseModel')}</span>
          <Icon icon={ChevronDown} size="xs" className="opacity-75" />
        </Button>
      </PopoverTrigger>
      <PopoverContent aria-label={t('composer.models')} className="flex w-80 flex-col overflow-hidden p-0">
        <ModelPicker
          options={options.filter((option) => !option.hidden || option === current)}
          current={current}
          onPick={(option) => {
            setOpen(false)
            if (option !== current) settings.setModel(option.providerId, option.modelId)
          }}
        />
        <div className="border-t border-border p-1">
          <Button variant="ghost" className="w-full justify-start px-2 font-normal" onClick={onOpenProviders}>
            {t('composer.manageProviders')}
          </Button>
        </div>
      </PopoverContent>
    </Popover>
  )
}

// Providers may offer thousands. Whoever wants one of the others types some of its name.
const maxShown = 100

interface ModelPickerProps {
  options: readonly ModelOption[]
  current: ModelOption | undefined
  onPick(option: ModelOption): void
}

function ModelPicker({ options, current, onPick }: ModelPickerProps) {
  const { t } = useTranslation()
  const [query, setQuery] = useState('')
  const found = findModels(options, query)
  const shown = found.slice(0, maxShown)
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
        className={cn('min-h-0 overflow-y-auto p-1', found.length === 0 && 'hidden')}
      >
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
  return `${providerId}/${modelId}`
}

/** Those that have all words of the query somewhere in their names, with the models of a provider together. */
function findModels(options: readonly ModelOption[], query: string): ModelOption[] {
  const found = options.filter(({ label, modelId, providerName }) => matchesSearch(query, providerName, label, modelId))
  return [...Map.groupBy(found, ({ providerId }) => providerId).values()].flat()
}
