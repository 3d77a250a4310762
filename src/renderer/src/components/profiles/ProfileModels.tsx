/*
 * Edits the ordered list of models of a profile: sort, set the effort, remove and add. The list
 * belongs to the caller, and each action hands a new array to `onChange` without touching the old
 * one. Only the state of the popover for adding is kept here. Rows are sorted by ids made from the
 * models, which are turned back into models after a move.
 */
import type { ProfileModel } from '@loomdesk/ipc/areas/profile'
import { Plus, X } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { findModel } from '../sessions/turnSettings.ts'
import { ModelPicker, useModelOptions } from '../providers/index.ts'
import { Button, Icon, IconButton, Popover, PopoverContent, PopoverTrigger, SortableRow } from '../ui/index.ts'
import { EffortSelect } from './EffortSelect.tsx'
import { nameModel } from './nameModel.ts'

interface ProfileModelsProps {
  /**
   * The order is the preference, so moving a row changes its meaning. An empty list is allowed and
   * gets a hint of its own.
   */
  models: readonly ProfileModel[]
  onChange(models: ProfileModel[]): void
}

/** The models on which an agent can run, the first choice on top. */
export function ProfileModels({ models, onChange }: ProfileModelsProps) {
  const { t } = useTranslation()
  const { options } = useModelOptions()
  const [isAdding, setAdding] = useState(false)
  // Sorting and React keys need an id that differs for each row, but the same model may be listed
  // twice. The last part therefore counts the equal models above it: two entries of model `m` from
  // `p` become `p/m/0` and `p/m/1`. After a move, `indexOf` finds the model for each id.
  const ids = models.map(({ providerId, modelId }, index) => {
    // The effort is not compared, so the same model with two efforts counts as equal.
    const isSame = (other: ProfileModel) => other.providerId === providerId && other.modelId === modelId
    return [providerId, modelId, models.slice(0, index).filter(isSame).length].join('/')
  })
  // Keeps models already in the list out of the picker, so adding here makes no duplicates. Hidden
  // models are left out there too, though one that is already listed keeps its row.
  const isListed = (providerId: string, modelId: string) =>
    models.some((model) => model.providerId === providerId && model.modelId === modelId)
  return (
    <fieldset className="flex min-w-0 flex-col gap-1.5">
      <legend className="mb-1.5 font-medium">{t('profiles.models')}</legend>
      {models.length > 0 && (
        <ol className="rounded-block border border-border bg-surface">
          {models.map((model, index) => {
            // Also used in the labels of the handle, the effort and the remove button, to tell the
            // rows apart for a screen reader.
            const name = nameModel(options, model)
            return (
              <SortableRow
                key={ids[index]}
                id={ids[index]!}
                ids={ids}
                handleLabel={t('profiles.moveModel', { model: name })}
                onReorder={(order) => onChange(order.map((id) => models[ids.indexOf(id)]!))}
                className="py-1 pr-1 pl-1 only:pl-3"
              >
                <span title={name} className="min-w-0 flex-1 truncate">
                  {name}
                </span>
                <EffortSelect
                  label={t('profiles.effortOf', { model: name })}
                  levels={findModel(options, model.providerId, model.modelId)?.reasoning?.effortLevels ?? []}
                  value={model.reasoningEffort}
                  onChange={(reasoningEffort) => onChange(models.with(index, { ...model, reasoningEffort }))}
                />
                <IconButton
                  icon={X}
                  label={t('profiles.removeModel', { model: name })}
                  onClick={() => onChange(models.filter((other) => other !== model))}
                />
              </SortableRow>
            )
          })}
        </ol>
      )}
      <p className="text-secondary text-pretty text-muted">
        {t(models.length > 0 ? 'profiles.modelsHint' : 'profiles.noModelsHint')}
      </p>
      <Popover open={isAdding} onOpenChange={setAdding}>
        <PopoverTrigger asChild>
          <Button variant="secondary" size="sm" className="self-start">
            <Icon icon={Plus} size="sm" />
            {t('profiles.addModel')}
          </Button>
        </PopoverTrigger>
        <PopoverContent aria-label={t('profiles.addModel')} className="flex w-80 flex-col overflow-hidden p-0">
          <ModelPicker
            options={options.filter(({ hidden, providerId, modelId }) => !hidden && !isListed(providerId, modelId))}
            current={undefined}
            onPick={({ providerId, modelId }) => {
              setAdding(false)
              // Added at the end, as the last choice, and without an effort, which can then be set
              // in its row.
              onChange([...models, { providerId, modelId }])
            }}
          />
        </PopoverContent>
      </Popover>
    </fieldset>
  )
}
