/*
 * Edits what a person says about one model and writes only what differs from what was stored. The
 * cache is read once on opening and turned into text fields, which live in a draft while the
 * person types. Saving checks the numbers and then the prices, sends the changes one after
 * another, and closes only when all have gone through. Cancel and Escape close without sending
 * anything.
 */
import { EFFORT_SCALES, THINKING_MODES } from '@loomdesk/ipc/constants/provider'
import { useState, type SubmitEvent } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { useStepName } from '../sessions/EffortMenu.tsx'
import { Button, Field, Input, Select, takeFocus } from '../ui/index.ts'
import {
  hasValidPrices,
  type ModelFields,
  own,
  readModelFields,
  readWhole,
  toPricingDeclaration,
} from './modelFields.ts'
import { ModelPricingEditor } from './ModelPricingEditor.tsx'
import type { ProviderModels } from './providerModels.ts'
import { useModelDraft } from './useModelDraft.ts'

interface ModelEditorProps {
  models: ProviderModels
  id: string
  onClose(): void
}

/** What a person says about a model. Where they say nothing, what is known of it holds, and stands in the empty fields. */
export function ModelEditor({ models, id, onClose }: ModelEditorProps) {
  const { t } = useTranslation()
  const nameStep = useStepName()
  // Takes a scale apart at its hyphens: "low-high" becomes the names of the steps "low" and "high"
  // with a comma between them. The scale "none" is not a list of steps and gets its own label
  // where the options are built.
  const nameEfforts = (scale: string) =>
    scale
      .split('-')
      .map((level) => nameStep({ kind: 'level', level }))
      .join(', ')
  // The cache exists, as the row that opens this editor comes from it.
  const [cache] = useState(() => models.getState().cache!)
  // Read once, like the cache above, so a change of the cache while the editor is open does not
  // replace what the fields started from.
  const [known] = useState(() => readModelFields(cache, id))
  // `fields` is what the inputs show, and `stored` is what saving compares them with. Keep the two
  // apart, or changes can no longer be told from what was there.
  const { stored, fields, write, end } = useModelDraft({ providerId: models.providerId, id }, known)
  // Holds one name, so at most one of the two number fields shows an error at a time.
  const [invalid, setInvalid] = useState<'contextWindow' | 'maxSubagents'>()
  const change = (next: Partial<ModelFields>) => write({ ...fields, ...next })
  const context = own(cache.contexts, id)
  // The window that holds without the person's own number.
  const usualContext =
    context?.manualContextWindow === undefined ? context?.contextWindow : context.reportedContextWindow
  // Shared by Cancel, Escape and a complete save. The draft is ended before the parent hears of
  // it.
  const close = () => {
    end()
    onClose()
  }

  const save = async (event: SubmitEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    const contextWindow = readWhole(fields.contextWindow, 1)
    const maxSubagents = readWhole(fields.maxSubagents, 0, 32)
    // Both numbers are judged before anything is sent, so a bad one never leaves half of the
    // changes written. If both are bad, the context window is marked first, and the subagents only
    // at the next attempt.
    if (contextWindow === undefined || maxSubagents === undefined) {
      setInvalid(contextWindow === undefined ? 'contextWindow' : 'maxSubagents')
      return
    }
    // Cleared before the prices are checked, or an error already corrected would stay on view
    // while a price is still wrong.
    setInvalid(undefined)
    // The fields of the prices show what is wrong.
    if (!hasValidPrices(fields)) return
    // Compares by content, as prices and hours need not be plain strings, and an equal copy must
    // not count as a change.
    const isChanged = (...names: (keyof ModelFields)[]) =>
      names.some((name) => JSON.stringify(fields[name]) !== JSON.stringify(stored[name]))
    // The usual number is not stored as the own one of the person, or later corrections of the provider would be missed.
    const isPinned = stored.contextWindow === '' && contextWindow === context?.contextWindow
    const { alias, vision, thinking: mode, effortScale } = fields
    // The calls run strictly in turn, and the first that fails ends the chain; those before it are
    // not undone here. If only `vision` went from "auto" to "yes", one call is made. With nothing
    // stored and a usual window of 200000, typing 200000 counts as a change, yet `isPinned` skips
    // the call. The alias is compared without outer spaces, so "Fast " over a stored "Fast" sends
    // nothing.
    const isStored =
      (alias.trim() === stored.alias || (await models.change('provider:setModelAlias', id, { alias }))) &&
      (!isChanged('contextWindow') ||
        isPinned ||
        (await models.change('provider:setModelContext', id, { contextWindow }))) &&
      (!isChanged('vision') || (await models.change('provider:setModelVision', id, { mode: vision }))) &&
      (!isChanged('thinking', 'effortScale') ||
        (await models.change('provider:setModelThinking', id, {
          mode,
          // Another window may have changed them meanwhile.
          ...(isChanged('effortScale') && { effortScale }),
        }))) &&
      (!isChanged('maxSubagents') || (await models.change('provider:setModelMaxSubagents', id, { maxSubagents }))) &&
      (!isChanged('pricing', 'hours') ||
        (await models.change('provider:setModelPricing', id, { declaration: toPricingDeclaration(fields) })))
    // After a failure the form stays open with its fields, so the person can try again.
    if (isStored) close()
  }

  // Numbers stay text while they are typed, so an empty or half-written entry is allowed until
  // saving reads it.
  const inputOf = (name: 'alias' | 'contextWindow' | 'maxSubagents') => ({
    value: fields[name],
    onChange: ({ target }: { target: { value: string } }) => change({ [name]: target.value }),
  })
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- Escape leaves its fields
    <form
      noValidate
      onSubmit={save}
      onKeyDown={(event) => {
        // Key presses rise from the inputs to the form, so one handler here serves all of its
        // fields.
        if (event.key === 'Escape') close()
      }}
      className="grid items-start gap-x-3 gap-y-4 py-3 pl-1.5 @md:grid-cols-2"
    >
      <Field label={t('settings.modelName')}>
        <Input ref={takeFocus} placeholder={own(cache.displayNames, id) ?? id} {...inputOf('alias')} />
      </Field>
      <Field
        label={t('settings.modelContext')}
        error={invalid === 'contextWindow' ? t('settings.modelContextInvalid') : undefined}
      >
        <Input inputMode="numeric" placeholder={usualContext?.toString()} {...inputOf('contextWindow')} />
      </Field>
      <ModelPricingEditor
        pricing={fields.pricing}
        hours={fields.hours}
        catalog={own(cache.pricing, id)?.catalog}
        onChange={change}
      />
      <Field label={t('settings.modelVision')}>
        <Select
          options={(['auto', 'yes', 'no'] as const).map((value) => ({ value, label: t(`settings.vision.${value}`) }))}
          value={fields.vision}
          onChange={({ target }) => change({ vision: target.value as ModelFields['vision'] })}
          className="w-full"
        />
      </Field>
      <Field
        label={t('settings.modelMaxSubagents')}
        error={invalid === 'maxSubagents' ? t('settings.modelMaxSubagentsInvalid') : undefined}
      >
        <Input inputMode="numeric" placeholder="4" {...inputOf('maxSubagents')} />
      </Field>
      {/* What the provider itself says of it counts before what a person says. */}
      {!own(cache.reported, id) && (
        <>
          <Field label={t('settings.modelThinking')}>
            <Select
              options={THINKING_MODES.map((value) => ({ value, label: t(`settings.thinking.${value}`) }))}
              value={fields.thinking}
              onChange={({ target }) => change({ thinking: target.value as ModelFields['thinking'] })}
              className="w-full"
            />
          </Field>
          <Field label={t('settings.modelEfforts')}>
            <Select
              options={EFFORT_SCALES.map((value) => ({
                value,
                label: value === 'none' ? t('settings.effortsNone') : nameEfforts(value),
              }))}
              value={fields.effortScale}
              onChange={({ target }) => change({ effortScale: target.value as ModelFields['effortScale'] })}
              className="w-full"
            />
          </Field>
        </>
      )}
      <div className="flex gap-2 @md:col-span-2">
        <Button type="submit" size="sm">
          {t('common.save')}
        </Button>
        <Button variant="ghost" size="sm" onClick={close}>
          {t('common.cancel')}
        </Button>
      </div>
    </form>
  )
}
