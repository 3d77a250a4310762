/*
 * Shows the current choice on a button and opens a popover with the model picker. The choice
 * itself belongs to the caller: a pick is only reported through `onPick` or the `onPick` of one of
 * the `others`, and the new label appears when the caller passes new props.
 */
import type { ModelOption } from '@loomdesk/ipc/areas/provider'
import { ChevronDown } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { findModel } from '../sessions/turnSettings.ts'
import { ModelPicker, useModelOptions } from '../providers/index.ts'
import { Button, Icon, Popover, PopoverContent, PopoverTrigger } from '../ui/index.ts'
import { nameModel } from './nameModel.ts'

interface ModelSelectProps {
  label: string
  /** The chosen model. Without one, one of the `others` is chosen. */
  model: { providerId: string; modelId: string } | undefined
  /**
   * `isCurrent` matters for the button's label only while `model` is undefined, because a model's
   * name goes first.
   */
  others: readonly { label: string; isCurrent: boolean; onPick(): void }[]
  onPick(model: ModelOption): void
}

/** Chooses a model, or a way to find one. */
export function ModelSelect({ label, model, others, onPick }: ModelSelectProps) {
  const { t } = useTranslation()
  const { options, isGone } = useModelOptions()
  const [isOpen, setOpen] = useState(false)
  const name = model && nameModel(options, model)
  // A model that is gone still shows its name, within a text that says so, instead of leaving the
  // button blank.
  const ofModel = model && isGone(model) ? t('composer.goneModel', { model: name }) : name
  const chosen = ofModel ?? others.find(({ isCurrent }) => isCurrent)?.label
  // Wraps a pick so that the popover closes first. Both models and `others` go through it.
  const closing = (pick: () => void) => () => {
    setOpen(false)
    pick()
  }
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <Button
          variant="secondary"
          aria-label={`${label}: ${chosen ?? ''}`}
          className="min-w-0 justify-between border-border-strong px-2 text-field font-normal"
        >
          <span className="truncate">{chosen}</span>
          <Icon icon={ChevronDown} size="sm" className="text-subtle" />
        </Button>
      </PopoverTrigger>
      <PopoverContent aria-label={label} className="flex w-80 flex-col overflow-hidden p-0">
        <ModelPicker
          options={options.filter(({ hidden }) => !hidden)}
          current={findModel(options, model?.providerId, model?.modelId)}
          others={others.map((other) => ({ ...other, onPick: closing(other.onPick) }))}
          onPick={(option) => closing(() => onPick(option))()}
        />
      </PopoverContent>
    </Popover>
  )
}
