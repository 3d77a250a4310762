/*
 * Takes the automations from a shared store, narrows and sorts them for display, and draws them as
 * a table or as cards. The two layouts share their parts, so a fact reads the same in both.
 * Opening an automation, or starting a new one, is left to the caller through onOpen. StatusSwitch
 * is the part that changes an automation: it holds the wanted state until the change is over and
 * then shows again what the automation itself says.
 */
import type { Automation } from '@loomdesk/ipc/areas/scheduler'
import { LayoutGrid, Plus, Rows3, TriangleAlert } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { readStorage, useStore, writeStorage } from '../../store/index.ts'
import { Button, cn, Icon, InlineError, SegmentedControl, Skeleton, StatusMark, Switch } from '../ui/index.ts'
import { setEnabled, tellChange } from './automationChanges.ts'
import {
  type AutomationFilter,
  compareNextRuns,
  describeWhen,
  listHealthProblems,
  matchesAutomationFilter,
  runLooks,
} from './automationLook.ts'
import { automationList, schedulerHealth } from './automationStore.ts'
import { CreationGuide } from './CreationGuide.tsx'
import { EventLogPanel } from './EventLogPanel.tsx'
import { useApprover } from './useApprover.ts'

const VIEW_KEY = 'loomdesk.automations.view'

interface AutomationsListProps {
  filter: AutomationFilter
  /** Null for one that is to be made. */
  onOpen(scheduleId: string | null): void
}

/** What agents do by themselves, with what comes next on top. */
export function AutomationsList({ filter, onOpen }: AutomationsListProps) {
  const { t } = useTranslation()
  const { value: automations, error } = useStore(automationList)
  const { value: health } = useStore(schedulerHealth)
  // Read once, when the list mounts. Whatever is stored other than 'cards', nothing included,
  // gives the table.
  const [view, setView] = useState(() => (readStorage(VIEW_KEY) === 'cards' ? 'cards' : 'table'))
  // The skeleton or an error takes the whole place only while there is no list. An error that
  // comes along with a list shows above it, and the list stays usable.
  if (!automations) {
    return error === null ? (
      <Skeleton className="h-40" />
    ) : (
      <InlineError onRetry={automationList.reload}>{error}</InlineError>
    )
  }

  // filter makes a new array and toSorted another, so the array in the store keeps its order for
  // others that read it.
  const shown = automations
    .filter((automation) => matchesAutomationFilter(automation, filter))
    .toSorted(compareNextRuns)
  // Storage keeps the choice for the next mount, and the state draws it now.
  const chooseView = (chosen: 'cards' | 'table') => {
    writeStorage(VIEW_KEY, chosen)
    setView(chosen)
  }
  // Both take the same ListProps, so either fits. The capital letter matters: JSX would take a
  // lower-case name for an HTML element.
  const List = view === 'cards' ? AutomationCards : AutomationTable
  // Two kinds of empty are told apart. With no automations the guide shows; with some, but none
  // that match, the count of 0 and the choice of view stay and just the list is left out. The
  // event log depends on all automations, not on the shown ones, so a filter does not hide it. The
  // text of a health problem is its key, so the texts must differ.
  return (
    <>
      {health &&
        listHealthProblems(health).map((problem) => (
          <p key={problem} className="flex items-start gap-2 text-pretty text-warning">
            <Icon icon={TriangleAlert} className="mt-0.5" />
            {problem}
          </p>
        ))}
      {error !== null && <InlineError onRetry={automationList.reload}>{error}</InlineError>}
      {automations.length === 0 ? (
        <CreationGuide />
      ) : (
        <>
          <div className="flex flex-wrap items-center justify-between gap-x-4 gap-y-2">
            <p className="min-w-0 basis-60 grow text-pretty text-muted">
              <span className="font-medium text-fg">{t('automations.count', { count: shown.length })}</span>
              {' · '}
              {shown.length === 0 ? t('automations.noneOfFilter') : t('automations.needsRunning')}
            </p>
            <SegmentedControl
              label={t('automations.viewToggle')}
              options={[
                { value: 'table', label: t('automations.viewTable'), icon: Rows3 },
                { value: 'cards', label: t('automations.viewCards'), icon: LayoutGrid },
              ]}
              value={view}
              onValueChange={chooseView}
              // In a narrow panel, both views look alike.
              className="@max-2xl:hidden"
            />
          </div>
          {shown.length > 0 && <List automations={shown} onOpen={onOpen} />}
        </>
      )}
      <Button className="self-start" onClick={() => onOpen(null)}>
        <Icon icon={Plus} />
        {t('automations.add')}
      </Button>
      {automations.some(({ eventType }) => eventType) && <EventLogPanel />}
    </>
  )
}

interface ListProps {
  automations: readonly Automation[]
  /**
   * Narrower than onOpen of AutomationsList: a row has an id, and the null for a new one comes
   * from the button below the list.
   */
  onOpen(scheduleId: string): void
}

/** Where there is no room for columns, the facts of each stand below its name. */
function AutomationTable({ automations, onOpen }: ListProps) {
  const { t } = useTranslation()
  // The rows are subgrids, so their cells line up with the heads; the ul has display: contents so
  // that it does not come between them and the grid. A wide container has five columns. A narrow
  // one has two, with the facts stacked in the first and the switch at the top of the second.
  // There, a next run that would be a mere dash is hidden.
  return (
    <div className="grid grid-cols-[minmax(0,1fr)_auto] rounded-block border border-border bg-surface @2xl:grid-cols-[minmax(0,3fr)_minmax(0,3fr)_minmax(0,3fr)_auto_auto]">
      <div
        aria-hidden
        className="col-span-full hidden grid-cols-subgrid gap-x-4 px-4 py-2 text-secondary text-muted @2xl:grid"
      >
        <span>{t('automations.colName')}</span>
        <span>{t('automations.colWhen')}</span>
        <span>{t('automations.colNext')}</span>
        <span>{t('automations.colLast')}</span>
        <span>{t('automations.colState')}</span>
      </div>
      <ul className="contents">
        {automations.map((automation) => (
          <li
            key={automation.scheduleId}
            className="relative col-span-full grid grid-cols-subgrid items-center gap-x-4 border-t border-border px-4 py-2.5 transition-colors first:border-t-0 hover:bg-fg/4 @2xl:first:border-t"
          >
            <OpenButton automation={automation} onOpen={onOpen} />
            <span className="col-start-1 line-clamp-2 text-pretty text-muted @2xl:col-start-auto">
              {describeWhen(automation)}
            </span>
            <span
              className={cn(
                'col-start-1 text-pretty text-muted tabular-nums @2xl:col-start-auto',
                !automation.nextExecution && !automation.problem && '@max-2xl:hidden',
              )}
            >
              <NextRun automation={automation} />
            </span>
            <span className="col-start-1 @2xl:col-start-auto">
              <LastResult automation={automation} />
            </span>
            <span className="relative col-start-2 row-start-1 justify-self-end @2xl:col-start-5 @2xl:justify-self-center">
              <StatusSwitch automation={automation} />
            </span>
          </li>
        ))}
      </ul>
    </div>
  )
}

function AutomationCards({ automations, onOpen }: ListProps) {
  // A card is at least 16rem wide, or as wide as the list if that is narrower. In 40rem two fit,
  // as they need 32.75rem with the gap, while three would need 49.5rem.
  return (
    <ul className="grid grid-cols-[repeat(auto-fill,minmax(min(16rem,100%),1fr))] gap-3">
      {automations.map((automation) => (
        <li
          key={automation.scheduleId}
          className="relative flex flex-col gap-1 rounded-block border border-border bg-surface px-4 py-3 transition-colors hover:bg-fg/4"
        >
          <div className="flex items-center gap-2">
            <OpenButton automation={automation} onOpen={onOpen} />
            <StatusSwitch automation={automation} />
          </div>
          <p className="line-clamp-2 text-pretty text-muted">{describeWhen(automation)}</p>
          <div className="mt-auto flex flex-wrap justify-between gap-x-4 pt-2 text-secondary">
            <LastResult automation={automation} />
            <span className="text-muted tabular-nums">
              <NextRun automation={automation} />
            </span>
          </div>
        </li>
      ))}
    </ul>
  )
}

/** Opens the automation. It takes clicks on the whole card, except on the switch, which lies above it. */
function OpenButton({ automation, onOpen }: { automation: Automation; onOpen(scheduleId: string): void }) {
  const { scheduleId, name, accessibleLabel } = automation
  // The after layer is placed against the nearest positioned ancestor, the li with its relative
  // class, which is how it covers the whole of it. Making this button relative would shrink the
  // click area to the name.
  return (
    <button
      type="button"
      title={accessibleLabel}
      onClick={() => onOpen(scheduleId)}
      className="focus-ring min-w-0 flex-1 truncate rounded-control text-left font-medium after:absolute after:inset-0"
    >
      {name}
    </button>
  )
}

/** When the automation runs next, or why it does not. */
function NextRun({ automation: { nextExecution, problem } }: { automation: Automation }) {
  // A problem outranks a next run, so an automation with both shows the problem.
  if (problem === undefined) return nextExecution?.label ?? '–'
  return <span className="text-error">{problem}</span>
}

function LastResult({ automation: { lastResult } }: { automation: Automation }) {
  const { t } = useTranslation()
  // Without a result the mark is neutral. The const assertion keeps the label a literal key, so
  // that t can check it.
  const { tone, label } = lastResult
    ? runLooks[lastResult]
    : ({ tone: 'neutral', label: 'automations.resultNever' } as const)
  return (
    <span className="inline-flex items-center gap-1.5 text-muted">
      <span aria-hidden className="inline-flex">
        <StatusMark tone={tone} label={t(label)} />
      </span>
      {t(label)}
    </span>
  )
}

/** What it is set to shows at once, though the change may have to be confirmed first. */
export function StatusSwitch({ automation }: { automation: Automation }) {
  const { t } = useTranslation()
  const approver = useApprover()
  const [wanted, setWanted] = useState<boolean>()
  const { name, enabled } = automation
  const change = async (isOn: boolean) => {
    setWanted(isOn)
    await tellChange(
      setEnabled(automation, isOn, approver),
      t(isOn ? 'automations.notSwitchedOn' : 'automations.notSwitchedOff', { name }),
    )
    // From here on enabled decides again, so a change that did not come about puts the switch back
    // by itself.
    setWanted(undefined)
  }
  // It takes ?? and not || because a wanted false has to win: with enabled true and a press to
  // off, wanted is false and the switch shows off. It is disabled meanwhile, so a second change
  // cannot start before the first is over. The relative class lifts it above the layer of
  // OpenButton, which would otherwise take its clicks.
  return (
    <Switch
      aria-label={t('automations.toggleActive', { name })}
      title={t(enabled ? 'automations.stateActive' : 'automations.statePaused')}
      checked={wanted ?? enabled}
      disabled={wanted !== undefined}
      onCheckedChange={(isOn) => void change(isOn)}
      className="relative"
    />
  )
}
