/*
 * Draws the settings card for agent memory: one switch for the whole, a three-way choice for the
 * team's part, and the fields of automatic recall. There is no save button; each control writes
 * through useConfigValue as it changes. The recall fields share one stored object, memory.runtime.
 * Each of them hands up only what it changed, and the card merges that over the rest before it
 * writes. Fields that depend on a switch are drawn only while it is on.
 */
import type { MemoryRuntimeSettings } from '@loomdesk/ipc/areas/memory'
import { MEMORY_RECALL_TIMEOUT_RANGE } from '@loomdesk/ipc/constants/memory'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { useConfigValue } from '../../store/index.ts'
import { nameProvider, useModelOptions } from '../providers/index.ts'
import { SettingRow } from '../ui/SettingRow.tsx'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Input, Select, Switch, useWrittenText } from '../ui/index.ts'
import { RecallStatus } from './RecallStatus.tsx'

/** Whether agents remember, and what of it goes with each message. */
export function MemorySettingsSection() {
  const { t } = useTranslation()
  const [isEnabled, setEnabled] = useConfigValue('memory.enabled', true)
  // No default is given here, unlike for memory.enabled. As long as there is no value, the recall
  // fields are left out and the rest of the card still works.
  const [recall, setRecall] = useConfigValue('memory.runtime')
  return (
    <SectionCard title={t('settings.memory')}>
      <SettingRow label={t('memory.enabled')} hint={t('memory.enabledHint')}>
        <Switch aria-label={t('memory.enabled')} checked={isEnabled} onCheckedChange={setEnabled} />
      </SettingRow>
      {isEnabled && <TeamField />}
      {isEnabled && recall && (
        <RecallFields settings={recall} onChange={(fields) => setRecall({ ...recall, ...fields })} />
      )}
    </SectionCard>
  )
}

function TeamField() {
  const { t } = useTranslation()
  const [isEnabled, setEnabled] = useConfigValue('memory.teamEnabled')
  // The setting has three states, and auto is the absence of a choice: picking it passes undefined
  // to the setter. The select finds its value with ===, so a stored false shows as off and is not
  // mistaken for auto.
  const choices = { auto: undefined, on: true, off: false }
  const names = Object.keys(choices) as (keyof typeof choices)[]
  return (
    <SettingRow label={t('memory.team')} hint={t('memory.teamSettingHint')}>
      <Select
        aria-label={t('memory.team')}
        options={names.map((value) => ({ value, label: t(`memory.teamChoices.${value}`) }))}
        value={names.find((name) => choices[name] === isEnabled)}
        onChange={(event) => setEnabled(choices[event.target.value as keyof typeof choices])}
        className="w-full"
      />
    </SettingRow>
  )
}

interface RecallFieldsProps {
  settings: MemoryRuntimeSettings
  /**
   * Takes only the fields that changed. { maxMemories: 10 } leaves the model and the time as they
   * were, because the card spreads it over the stored object.
   */
  onChange(fields: Partial<MemoryRuntimeSettings>): void
}

function RecallFields({ settings, onChange }: RecallFieldsProps) {
  const { t } = useTranslation()
  const { automaticRecall, maxMemories, preloadRam } = settings
  return (
    <>
      <SettingRow label={t('memory.recall')} hint={t('memory.recallHint')}>
        <Switch
          aria-label={t('memory.recall')}
          checked={automaticRecall}
          onCheckedChange={(checked) => onChange({ automaticRecall: checked })}
        />
      </SettingRow>
      {automaticRecall && (
        <>
          <RecallModel settings={settings} onChange={onChange} />
          <SettingRow label={t('memory.maxMemories')}>
            <Select
              aria-label={t('memory.maxMemories')}
              options={listCounts(maxMemories).map((count) => ({ value: String(count), label: String(count) }))}
              value={String(maxMemories)}
              onChange={(event) => onChange({ maxMemories: Number(event.target.value) })}
              className="w-full"
            />
          </SettingRow>
          <RecallTime settings={settings} onChange={onChange} />
          <SettingRow label={t('memory.preload')} hint={t('memory.preloadHint')}>
            <Switch
              aria-label={t('memory.preload')}
              checked={preloadRam}
              onCheckedChange={(checked) => onChange({ preloadRam: checked })}
            />
          </SettingRow>
          <RecallStatus load={preloadRam} />
        </>
      )}
    </>
  )
}

/** Another program may have stored any number up to the largest. */
function listCounts(stored: number): number[] {
  // The stored number joins the fixed choices so that the select can show it: 7 gives 1, 3, 5, 7,
  // 10, 20, while 5 is already there and the Set drops the double. Without the comparison,
  // toSorted would order the numbers as text and put 10 before 3.
  return [...new Set([1, 3, 5, 10, 20, stored])].toSorted((a, b) => a - b)
}

function RecallModel({ settings: { model }, onChange }: RecallFieldsProps) {
  const { t } = useTranslation()
  const { options, isGone } = useModelOptions()
  // No model counts as listed, since the automatic choice stands for it. A stored model that no
  // option matches gets an entry of its own at the end, or the select would have nothing to show
  // for it. A hidden option is kept only if it is the stored one.
  const isListed = !model || options.some((option) => idOf(option) === idOf(model))
  return (
    <SettingRow label={t('memory.model')} hint={t('memory.modelHint')}>
      <Select
        aria-label={t('memory.model')}
        options={[
          { value: '', label: t('memory.modelAutomatic') },
          ...options
            .filter((option) => !option.hidden || (model && idOf(option) === idOf(model)))
            .map((option) => ({
              value: idOf(option),
              label: [nameProvider(option.providerName), option.label, option.remoteHost].filter(Boolean).join(' · '),
            })),
          ...(isListed
            ? []
            : [
                {
                  value: idOf(model),
                  label: isGone(model) ? t('composer.goneModel', { model: model.modelId }) : model.modelId,
                },
              ]),
        ]}
        value={model ? idOf(model) : ''}
        onChange={({ target }) => {
          const option = options.find((candidate) => idOf(candidate) === target.value)
          // The option supplies both ids, so the joined value never has to be split again. An
          // empty value stores null, which means automatic. The extra entry of an unlisted model
          // matches neither branch and changes nothing.
          if (option) onChange({ model: { providerId: option.providerId, modelId: option.modelId } })
          else if (target.value === '') onChange({ model: null })
        }}
        className="w-full"
      />
    </SettingRow>
  )
}

function RecallTime({ settings: { latencyBudgetMs }, onChange }: RecallFieldsProps) {
  const { t } = useTranslation()
  const [isInvalid, setInvalid] = useState(false)
  const { min, max } = MEMORY_RECALL_TIMEOUT_RANGE
  // The person writes seconds, the setting holds milliseconds: 5000 is shown as 5, and 2.5 is
  // stored as 2500.
  const seconds = useWrittenText(String(latencyBudgetMs / 1000), (written) => {
    // Rounding keeps the stored value whole, as 1.005 * 1000 falls just short of 1005. Text that
    // is no number becomes NaN, which fails both comparisons below and so counts as invalid.
    const chosen = Math.round(Number(written) * 1000)
    const isValid = chosen >= min && chosen <= max
    setInvalid(!isValid)
    // A number out of range is not stored. The setting keeps its last valid value while the hint
    // changes to the permitted range.
    if (isValid) onChange({ latencyBudgetMs: chosen })
  })
  const range = t('memory.timeRange', { min: min / 1000, max: max / 1000 })
  return (
    <SettingRow label={t('memory.time')} hint={isInvalid ? range : t('memory.timeHint')}>
      <Input type="number" aria-label={t('memory.time')} step="any" invalid={isInvalid} {...seconds} />
    </SettingRow>
  )
}

/**
 * Select values are strings, so both ids are joined into one. The provider has to be part of it,
 * because two providers may offer the same modelId.
 */
function idOf({ providerId, modelId }: { providerId: string; modelId: string }): string {
  return `${providerId}::${modelId}`
}
