/*
 * Shows the chosen model on a button and opens a popover to pick another. The choice itself is not
 * kept here: a pick closes the popover and goes out through the settings, whose provider and model
 * ids are then looked up among the options again. Only the open state is local.
 */
import { ChevronDown } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { ModelPicker, reloadModelOptions, useModelOptions } from '../providers/index.ts'
import { Button, Icon, Popover, PopoverContent, PopoverTrigger } from '../ui/index.ts'
import { useBackToComposer } from '../sessions/useBackToComposer.ts'
import { TurnMenuEntries } from '../sessions/TurnMenuEntries.tsx'
import { findModel, type ComposerSettings } from '../sessions/turnSettings.ts'

export function ModelMenu({ settings }: { settings: ComposerSettings }) {
  const { t } = useTranslation()
  const { options } = useModelOptions()
  const [open, setOpen] = useState(false)
  const { choosing, onCloseAutoFocus } = useBackToComposer(settings.sessionId)
  const { providerId, modelId } = settings
  const current = findModel(options, providerId, modelId)
  // Without a matching option the bare id stands in for the label, and without an id the button
  // asks for a choice.
  const name = current?.label ?? modelId
  return (
    <Popover
      open={open}
      onOpenChange={(next) => {
        setOpen(next)
        // An option without a date gets '', which parses to NaN, and NaN <= now is false, so it
        // cannot cause a reload. One option whose date has passed is enough.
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
      <PopoverContent
        aria-label={t('composer.models')}
        className="flex w-80 flex-col overflow-hidden p-0"
        onCloseAutoFocus={onCloseAutoFocus}
      >
        <ModelPicker
          options={options.filter((option) => !option.hidden || option === current)}
          current={current}
          onPick={choosing((option) => {
            setOpen(false)
            // Picking the current model again closes the menu but sets nothing.
            if (option !== current) settings.setModel(option.providerId, option.modelId)
          })}
        />
        <TurnMenuEntries menu="modelMenu" settings={settings} onClose={() => setOpen(false)} />
      </PopoverContent>
    </Popover>
  )
}
