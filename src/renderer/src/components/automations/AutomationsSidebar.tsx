/*
 * Lists the filters with the number of automations that each matches, and opens the automations
 * view with the one that is picked. The counts use the same store and the same test as the list,
 * so a number here agrees with what the list shows.
 */
import { ArrowLeft } from 'lucide-react'
import { useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { Button, cn, Icon, ListRow } from '../ui/index.ts'
import { AUTOMATION_FILTERS, type AutomationFilter, matchesAutomationFilter } from './automationLook.ts'
import { automationList } from './automationStore.ts'

/** Chooses which automations are listed. */
export function AutomationsSidebar({ filter }: { filter?: AutomationFilter }) {
  const { t } = useTranslation()
  const { openView, closeView } = useWorkbench()
  // The counts stand at 0 until the store has a value.
  const { value: automations = [] } = useStore(automationList)
  // The filter is the one thing passed to openView, so picking a row also leaves an opened
  // automation and goes back to the list. Without a filter prop no row is marked as current.
  return (
    <div className="flex h-full flex-col gap-2 p-2">
      <Button variant="ghost" className="justify-start gap-2 px-2" onClick={closeView}>
        <Icon icon={ArrowLeft} />
        {t('settings.back')}
      </Button>
      <nav aria-label={t('automations.filters')}>
        <ul>
          {AUTOMATION_FILTERS.map((option) => (
            <li key={option}>
              <FilterRow
                label={t(`automations.filter.${option}`)}
                count={automations.filter((automation) => matchesAutomationFilter(automation, option)).length}
                isEmphasised={option === 'failing'}
                isSelected={option === filter}
                onSelect={() => openView('automations', { filter: option })}
              />
            </li>
          ))}
        </ul>
      </nav>
    </div>
  )
}

interface FilterRowProps {
  label: string
  count: number
  /** What it counts should not be. */
  isEmphasised: boolean
  isSelected: boolean
  onSelect(): void
}

function FilterRow({ label, count, isEmphasised, isSelected, onSelect }: FilterRowProps) {
  // A count of 0 stays muted even in an emphasised row, as there is nothing to point out then.
  return (
    <ListRow aria-current={isSelected ? 'page' : undefined} onClick={onSelect} className="-outline-offset-2">
      <span className="min-w-0 flex-1 truncate">{label}</span>
      <span className={cn('tabular-nums', isEmphasised && count > 0 ? 'font-medium text-error' : 'text-muted')}>
        {count}
      </span>
    </ListRow>
  )
}
