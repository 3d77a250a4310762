/*
 * Draws the menu for the model's effort, its fast mode and the entries that others contribute. The
 * model's reasoning options become a list of steps, and the saved effort becomes one of them or
 * undefined, which means that the model decides. `findStep` turns that into a position, from which
 * both the dots and the slider are drawn; a choice goes back through `toEffortSelection` to the
 * settings. The button shows the same dots in small, so its look and the open menu always follow
 * the same values.
 */
import type { EffortSelection } from '@loomdesk/ipc/areas/session'
import { Waypoints, Zap } from 'lucide-react'
import { useState } from 'react'
import { buildEffortSteps, toEffortSelection, toEffortStep, type EffortStep } from '../../../../shared/effortScale.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useModelOptions } from '../providers/index.ts'
import { Button, cn, Icon, Popover, PopoverContent, PopoverTrigger } from '../ui/index.ts'
import { SwitchRow } from '../ui/SwitchRow.tsx'
import { useSession } from './AppStoreProvider.tsx'
import { TurnMenuEntries, useMenuEntries } from './TurnMenuEntries.tsx'
import { findModel, type ComposerSettings } from './turnSettings.ts'
import { useBackToComposer } from './useBackToComposer.ts'

/** How hard the model thinks, and how soon it answers. Absent for a model that offers no choice. */
export function EffortMenu({ settings }: { settings: ComposerSettings }) {
  const { t } = useTranslation()
  const nameStep = useStepName()
  const { choosing, onCloseAutoFocus } = useBackToComposer(settings.sessionId)
  const { options } = useModelOptions()
  const model = findModel(options, settings.providerId, settings.modelId)
  // An unknown model, or one without reasoning, gives no steps, and the dots' slider is then left
  // out.
  const steps = model?.reasoning ? buildEffortSteps(model.reasoning) : []
  const hasFastMode = model?.hasFastMode === true
  // The setting can still be on from another model, so it counts only when this model has the
  // mode.
  const isFast = hasFastMode && settings.fastMode
  const hasEntries = useMenuEntries('effortMenu', settings).length > 0
  const [open, setOpen] = useState(false)
  // Without a session the lookup finds nothing, and the default applies.
  const { raridAzevu = false } = useSession(settings.sessionId ?? '') ?? {}
  // Stands after all the hooks, since React needs them to run in the same order on every render,
  // also when nothing is drawn.
  if (steps.length === 0 && !hasFastMode && !hasEntries) return null
  const { effort, ultraMode } = settings
  const value = toEffortStep(effort)
  const name = nameStep(value)
  const hasSteps = steps.length > 0
  // Becomes the button's accessible name, because the dots are hidden from screen readers. Parts
  // that do not apply are false and are filtered out. With neither steps nor fast mode, only
  // contributed entries are left, and the fixed name keeps the label from being empty.
  const label = [
    hasSteps && t('composer.effortOf', { effort: name }),
    isFast && t('composer.fastMode'),
    (ultraMode || (!hasSteps && !hasFastMode)) && 'Ultradesk',
    ultraMode && raridAzevu && 'RaridAzevu',
  ]
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <Button variant="ghost" size="sm" aria-label={label.filter(Boolean).join(' · ')} className="gap-1.5">
          {hasSteps || ultraMode ? (
            <EffortDots steps={steps} value={value} ultraMode={ultraMode} raridAzevu={raridAzevu} />
          ) : (
            <Icon icon={Waypoints} size="sm" />
          )}
          {isFast && <Icon icon={Zap} size="sm" />}
          {hasSteps && <span className="max-sm:hidden">{name}</span>}
        </Button>
      </PopoverTrigger>
      <PopoverContent aria-label={t('composer.effort')} className="w-64 p-0" onCloseAutoFocus={onCloseAutoFocus}>
        {hasSteps && (
          <div className="p-3">
            <div className="mb-2 flex justify-between gap-2">
              <span className="font-medium">{t('composer.effort')}</span>
              <span className="text-muted">{name}</span>
            </div>
            <EffortControl steps={steps} value={value} onChange={choosing(settings.setEffort)} />
            <div aria-hidden className="mt-1 flex justify-between text-meta text-subtle max-sm:pb-3">
              <span>{t('composer.faster')}</span>
              <span>{t('composer.thorough')}</span>
            </div>
          </div>
        )}
        {hasFastMode && (
          <div className={cn('p-1', hasSteps && 'border-t border-border')}>
            <SwitchRow
              name={t('composer.fastMode')}
              hint={t('composer.fastModeHint')}
              isOn={isFast}
              onChange={settings.setFastMode}
            />
          </div>
        )}
        <TurnMenuEntries menu="effortMenu" settings={settings} onClose={() => setOpen(false)} />
      </PopoverContent>
    </Popover>
  )
}

/**
 * `value` is undefined while the model decides; `onChange` gets the form that the settings store,
 * not the step.
 */
interface EffortControlProps {
  steps: readonly EffortStep[]
  value: EffortStep | undefined
  onChange(effort: EffortSelection): void
}

/** The browser's own slider lies over the dots, unseen: each of its places is above a dot. */
function EffortControl({ steps, value, onChange }: EffortControlProps) {
  const { t } = useTranslation()
  const nameStep = useStepName()
  // The slider runs in whole numbers from 0 to the last index, so its number is always a place in
  // `steps`.
  const choose = ({ valueAsNumber }: HTMLInputElement) => onChange(toEffortSelection(steps[valueAsNumber]!))
  return (
    <div className="relative flex h-control items-center rounded-control bg-sunken ring-1 ring-border ring-inset has-[:focus-visible]:ring-2 has-[:focus-visible]:ring-accent">
      <EffortDots steps={steps} value={value} size="md" />
      <input
        type="range"
        aria-label={t('composer.effort')}
        aria-valuetext={nameStep(value)}
        max={steps.length - 1}
        value={Math.max(0, findStep(steps, value))}
        onChange={({ target }) => choose(target)}
        // While the model decides, the slider rests on the first step, and a press there changes nothing by itself.
        onClick={({ currentTarget }) => !value && choose(currentTarget)}
        className="absolute inset-0 w-full appearance-none opacity-0 [&::-webkit-slider-thumb]:w-7 [&::-webkit-slider-thumb]:appearance-none"
      />
    </div>
  )
}

/**
 * Shared by the button and the slider. `md` spreads the dots over the full width and outlines the
 * current one; `sm` packs them together.
 */
interface EffortDotsProps {
  steps: readonly EffortStep[]
  value: EffortStep | undefined
  size?: 'sm' | 'md'
  /** Several agents do the tasks of the plan. */
  ultraMode?: boolean
  /** The agents are chosen by their speed. */
  raridAzevu?: boolean
}

/** The whole scale, lit up to the step that holds. */
function EffortDots({ steps, value, size = 'sm', ultraMode = false, raridAzevu = false }: EffortDotsProps) {
  // -1 when no step holds. Then no dot is lit or outlined, and the tone worked out below is not
  // used.
  const current = findStep(steps, value)
  // "Off" has a place on the scale but lights nothing; in the large size its outline still shows
  // that it is chosen.
  const lit = value?.kind === 'off' ? -1 : current
  // The position as a fraction of the scale: the fourth of five steps gives 3 / 4 = 0.75. The
  // lower limit of 1 avoids dividing by zero when there is a single step.
  const tone = toneOf(current / Math.max(1, steps.length - 1))
  return (
    <span aria-hidden className={cn('flex items-center', size === 'sm' ? 'gap-0.5' : 'w-full justify-between px-2.5')}>
      {ultraMode && <Icon icon={Waypoints} size="sm" className="mr-0.5 text-accent" />}
      {/* Its shape tells it from a step of the same colour. */}
      {ultraMode && raridAzevu && <span className="mr-1 size-1.5 rotate-45 bg-warning" />}
      {steps.map((step, index) => (
        <span
          key={step.kind === 'level' ? `level-${step.level}` : step.kind}
          style={index <= lit ? { background: tone } : undefined}
          className={cn(
            'rounded-full bg-fg/24 transition-colors',
            size === 'sm' ? 'size-1.5' : 'size-2',
            size === 'md' && index === current && 'outline-2 outline-offset-2 outline-fg',
          )}
        />
      ))}
    </span>
  )
}

/** From green for the first step to red for the last. */
function toneOf(fraction: number): string {
  // Each half of the scale has its own pair of colours, and `part` runs from 0 to 1 within it.
  // 0.25 is halfway from success to warning; 0.75 gives 0.75 * 2 - 1 = 0.5, halfway from warning
  // to error. At 0.5 the first half ends in pure warning.
  const [from, to, part] =
    fraction <= 0.5 ? ['success', 'warning', fraction * 2] : ['warning', 'error', fraction * 2 - 1]
  // The percentage belongs to the colour named first, and the rest goes to the other one.
  return `color-mix(in oklab, var(--ad-${to}) ${part * 100}%, var(--ad-${from}))`
}

/** -1 while the model decides. */
function findStep(steps: readonly EffortStep[], value: EffortStep | undefined): number {
  // Compares the kind as well as the name, so that a level called "on" is not taken for the step
  // "on". An undefined value fails at the kind, before `nameOf` could read it.
  return steps.findIndex((step) => step.kind === value?.kind && nameOf(step) === nameOf(value))
}

/**
 * A level is told apart by its own name, the other steps by their kind.
 */
function nameOf(step: EffortStep): string {
  return step.kind === 'level' ? step.level : step.kind
}

/**
 * Each name needs a text under `composer.efforts`. The literal types let the key built from it be
 * checked.
 */
const namedSteps = ['off', 'on', 'low', 'medium', 'high', 'xhigh', 'max'] as const

/** Levels that only their provider knows keep its name for them. */
export function useStepName() {
  const { t } = useTranslation()
  // Returns a function, so that one call of the hook can name any number of steps.
  return (step: EffortStep | undefined) => {
    if (!step) return t('composer.efforts.automatic')
    // The search covers kinds and levels alike: "high" gets its translated text, while a level
    // missing from the list is shown under its own name.
    const known = namedSteps.find((name) => name === nameOf(step))
    return known ? t(`composer.efforts.${known}`) : nameOf(step)
  }
}
