/*
 * Edits the low, medium and high context sizes of one model and keeps them in the configuration
 * under the model's id. The fields hold plain text, filled from the stored sizes or the defaults,
 * which is read as numbers for the hints and on saving. Saving checks the sizes, writes the
 * configuration, passes a changed size on to the session and closes; a refused size leaves the
 * dialog open with an error.
 */
import { CHARS_PER_TOKEN } from '@loomdesk/engine-shared/browser'
import { useId, useState } from 'react'
import { formatTokens, readNumber } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useConfigValue } from '../../store/index.ts'
import { Button, Field, InlineError, Input, Modal } from '../ui/index.ts'
import type { ComposerSettings } from '../sessions/turnSettings.ts'
import { useContextTiers } from './ContextUse.tsx'
import { defaultTierTokens, getOpenAiCostThreshold, type TierSizes } from './contextTiers.ts'

/**
 * The order counts: saving unpacks the sizes by position and expects them to rise from first to
 * last.
 */
const names = ['low', 'medium', 'high'] as const

/** Changes the sizes that are offered for the model of the next turn. */
export function ContextTiersModal({ settings, onClose }: { settings: ComposerSettings; onClose(): void }) {
  const { t } = useTranslation()
  // The submit button stands in the footer, outside the form, and reaches it through this id.
  const formId = useId()
  const [overrides, setOverrides] = useConfigValue('models.contextTiers', {})
  // An unknown window counts as 0. No positive size lies below that, so nothing can be saved then.
  const { window = 0, active } = useContextTiers(settings)
  const { modelId = '', contextWindow, setContextWindow } = settings
  const defaults = defaultTierTokens(window, modelId)
  // Filled once, on mount, so a later change of the configuration does not overwrite what is being
  // typed.
  const [texts, setTexts] = useState(() => toTexts(overrides[modelId] ?? defaults))
  const [error, setError] = useState<string | null>(null)
  const threshold = getOpenAiCostThreshold(window, modelId)

  const save = () => {
    // Rounded before the checks: 0.4 becomes 0 and is refused.
    const [low = 0, medium = 0, high = 0] = names.map((name) => Math.round(readNumber(texts[name])))
    if (![low, medium, high].every((size) => Number.isFinite(size) && size > 0)) {
      setError(t('chat.invalidTierNumber'))
    } else if (!(low < medium && medium < high && high < window)) {
      // Equal neighbours are refused too, and so is a high size that equals the window: 50,000,
      // 100,000 and 200,000 fail for a window of 200,000.
      setError(t('chat.tierMustBeIncreasing', { window: formatTokens(window) }))
    } else {
      const sizes = { low, medium, high }
      // The usual sizes are stored as no entry at all, so the model keeps following the defaults
      // if these change.
      const isUsual = names.every((name) => sizes[name] === defaults[name])
      // Starts from the current value and replaces this model's entry alone; those of other models
      // are carried over.
      setOverrides((current) => {
        const others = Object.entries(current).filter(([id]) => id !== modelId)
        return Object.fromEntries(isUsual ? others : [...others, [modelId, sizes]])
      })
      // The session keeps its tier, and gets the new size of it.
      if (contextWindow !== undefined && active && active.id !== 'max') setContextWindow(sizes[active.id])
      onClose()
    }
  }
  const describe = (size: number) => {
    // Written as a negation so that NaN, for which every comparison is false, gets no hint either.
    if (!(size > 0)) return undefined
    const facts = { tokens: formatTokens(size), characters: formatTokens(size * CHARS_PER_TOKEN) }
    const isDearer = threshold !== undefined && size > threshold
    return `${t('context.size', facts)}${isDearer ? ` ${t('context.dearer')}` : ''}`
  }
  return (
    <Modal
      open
      onOpenChange={onClose}
      title={t('context.sizesTitle')}
      description={t('context.sizesDescription', { model: modelId, window: formatTokens(window) })}
      footer={
        <>
          <Button variant="ghost" className="mr-auto" onClick={() => setTexts(toTexts(defaults))}>
            {t('context.reset')}
          </Button>
          <Button variant="secondary" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button type="submit" form={formId}>
            {t('common.save')}
          </Button>
        </>
      }
    >
      <form
        id={formId}
        className="flex flex-col gap-4"
        onSubmit={(event) => {
          // Keeps the browser from submitting the form itself, which would load the page anew.
          event.preventDefault()
          save()
        }}
      >
        {names.map((name) => (
          <Field key={name} label={t(`context.names.${name}`)} hint={describe(readNumber(texts[name]))}>
            <Input
              inputMode="numeric"
              value={texts[name]}
              onChange={({ target }) => setTexts({ ...texts, [name]: target.value })}
            />
          </Field>
        ))}
        {error && <InlineError>{error}</InlineError>}
      </form>
    </Modal>
  )
}

function toTexts({ low, medium, high }: TierSizes) {
  return { low: String(low), medium: String(medium), high: String(high) }
}
