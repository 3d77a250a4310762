/*
 * Draws the price part of a model's settings: one set of usual prices, then a list of weekly time
 * windows with prices of their own. It keeps no state. The texts and windows come in as props, and
 * an edit goes out through `onChange` as a new object or array for the caller to hand back. Prices
 * stay text while they are edited, so an unfinished entry survives in its field. Empty fields show
 * as placeholder what applies instead: the catalogue price for the usual set, and the usual price
 * for a window.
 */
import type { ModelPricing } from '@loomdesk/engine-shared/browser'
import { Plus, Trash2 } from 'lucide-react'
import { formatWeekday } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { Button, cn, Field, Icon, IconButton, Input } from '../ui/index.ts'
import {
  NEW_HOURS,
  PRICE_KINDS,
  type PriceHours,
  type PriceTexts,
  readPrice,
  toPriceTexts,
  WEEKDAYS,
} from './modelFields.ts'

interface ModelPricingEditorProps {
  pricing: PriceTexts
  hours: readonly PriceHours[]
  /** What holds where the person says nothing. */
  catalog: ModelPricing | undefined
  /**
   * Calls from this editor carry one of the two parts, complete: all the price texts or the whole
   * list of windows. The part that is absent has not changed.
   */
  onChange(change: { pricing?: PriceTexts; hours?: PriceHours[] }): void
}

/** What a model costs, and at which hours it costs something else. */
export function ModelPricingEditor({ pricing, hours, catalog, onChange }: ModelPricingEditorProps) {
  const { t } = useTranslation()
  const known = toPriceTexts(catalog)
  // What a window's empty fields fall back to, kind by kind. An empty text is falsy, so `||`
  // passes it over where `??` would keep it: with "3" entered and "5" in the catalogue the
  // placeholder is "3", and with "" entered it is "5".
  const usual = Object.fromEntries(PRICE_KINDS.map((kind) => [kind, pricing[kind] || known[kind]])) as PriceTexts
  // Builds a new list in which the window at `index` gets the change merged in and the others keep
  // their identity. Windows have no id, so their position is what names them, here as well as on
  // removal.
  const setHours = (index: number, change: Partial<PriceHours>) =>
    onChange({ hours: hours.map((other, place) => (place === index ? { ...other, ...change } : other)) })
  return (
    <fieldset className="flex flex-col gap-3 @md:col-span-2">
      <legend className="pb-1.5 font-medium">{t('settings.modelPrice')}</legend>
      <PriceFields texts={pricing} placeholders={known} onChange={(next) => onChange({ pricing: next })} />
      {hours.map((window, index) => (
        <div
          // oxlint-disable-next-line react/no-array-index-key -- two may be equal, and their order stays
          key={index}
          className="flex flex-col gap-3 border-l-2 border-border pl-3"
        >
          <div className="flex flex-wrap items-center gap-x-3 gap-y-2">
            <Weekdays days={window.days} onChange={(days) => setHours(index, { days })} />
            <span className="flex items-center gap-1.5">
              <TimeInput
                label={t('settings.priceFrom')}
                value={window.startUtc}
                onChange={(startUtc) => setHours(index, { startUtc })}
              />
              –
              <TimeInput
                label={t('settings.priceUntil')}
                value={window.endUtc}
                onChange={(endUtc) => setHours(index, { endUtc })}
              />
              <span className="text-muted">UTC</span>
            </span>
            <IconButton
              icon={Trash2}
              label={t('settings.removePriceHours')}
              className="ml-auto"
              onClick={() => onChange({ hours: hours.filter((_, place) => place !== index) })}
            />
          </div>
          <PriceFields
            texts={window.pricing}
            placeholders={usual}
            onChange={(next) => setHours(index, { pricing: next })}
          />
        </div>
      ))}
      <Button
        variant="ghost"
        size="sm"
        className="-ml-2 self-start"
        onClick={() => onChange({ hours: [...hours, NEW_HOURS] })}
      >
        <Icon icon={Plus} size="sm" />
        {t('settings.addPriceHours')}
      </Button>
    </fieldset>
  )
}

interface PriceFieldsProps {
  texts: PriceTexts
  placeholders: PriceTexts
  onChange(texts: PriceTexts): void
}

/**
 * Shared by the usual prices and the windows. The text goes up as typed even when `readPrice`
 * answers undefined for it; the field then shows an error but keeps what was entered.
 */
function PriceFields({ texts, placeholders, onChange }: PriceFieldsProps) {
  const { t } = useTranslation()
  return (
    <div className="grid grid-cols-2 gap-3 @md:grid-cols-4">
      {PRICE_KINDS.map((kind) => (
        <Field
          key={kind}
          label={t(`settings.price.${kind}`)}
          error={readPrice(texts[kind]) === undefined && t('settings.priceInvalid')}
          className="[&>label]:font-normal [&>label]:text-muted"
        >
          <Input
            inputMode="decimal"
            placeholder={placeholders[kind]}
            value={texts[kind]}
            onChange={({ target }) => onChange({ ...texts, [kind]: target.value })}
          />
        </Field>
      ))}
    </div>
  )
}

function Weekdays({ days, onChange }: { days: readonly number[]; onChange(days: number[]): void }) {
  return (
    <span className="flex gap-1">
      {WEEKDAYS.map((day) => {
        // A click on a day that is on filters it out, and turning off the last one yields an empty
        // list. A day turned on is appended, so the order is that of the clicks: [1, 3] with 2
        // added becomes [1, 3, 2].
        const isOn = days.includes(day)
        return (
          <button
            key={day}
            type="button"
            aria-pressed={isOn}
            onClick={() => onChange(isOn ? days.filter((other) => other !== day) : [...days, day])}
            className={cn(
              'focus-ring touch-target h-control min-w-9 rounded-control border px-1.5 text-secondary transition-colors',
              isOn ? 'border-accent bg-accent/12' : 'border-border text-muted hover:text-fg',
            )}
          >
            {formatWeekday(day)}
          </button>
        )
      })}
    </span>
  )
}

/**
 * A time input reports "HH:MM" in 24 hours whatever the display language, and an empty string
 * while the entry is incomplete. Both are passed on, so a window can hold an empty time during
 * editing.
 */
function TimeInput({ label, value, onChange }: { label: string; value: string; onChange(value: string): void }) {
  return (
    <Input
      type="time"
      required
      aria-label={label}
      value={value}
      onChange={({ target }) => onChange(target.value)}
      className="w-auto"
    />
  )
}
