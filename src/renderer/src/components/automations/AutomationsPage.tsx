/*
 * Holds two tabs, one for automations and one for workflows, with the waiting confirmations below
 * either of them. It keeps no state about where the person is: tab, filter and scheduleId come in
 * as props, and a move goes out through openView. In the first tab, scheduleId decides between the
 * list and a single automation.
 */
import { useWorkbench, SessionApproval } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { Tabs, TabsContent, TabsList, TabsTrigger } from '../ui/index.ts'
import { WorkflowsPage } from '../workflows/WorkflowsPage.tsx'
import { confirmingSessions } from './automationChanges.ts'
import { AutomationDetail } from './AutomationDetail.tsx'
import type { AutomationFilter } from './automationLook.ts'
import { AutomationsList } from './AutomationsList.tsx'

/**
 * A scheduleId that is left out gives the list, null an automation still to be made, and a string
 * the one with that id. Test it against undefined, as a test for truth would take null for the
 * list.
 */
export interface AutomationsPageProps {
  filter?: AutomationFilter
  /** The open one. Null for one that is to be made. */
  scheduleId?: string | null
  tab?: 'scheduled' | 'workflows'
}

/** What agents do by themselves, and the lists of steps that people write for them. */
export function AutomationsPage({ filter = 'all', scheduleId, tab = 'scheduled' }: AutomationsPageProps) {
  const { t } = useTranslation()
  const { openView } = useWorkbench()
  // Leaves scheduleId out, which is what leads back to the list; the filter goes along so that the
  // same choice is there again.
  const openList = () => openView('automations', { filter })
  const open = (opened: string | null) => openView('automations', { filter, scheduleId: opened })
  // The key on AutomationDetail gives each id its own instance, so state held for one does not
  // carry over to the next, nor from a new automation to the one it has become.
  return (
    <Tabs
      value={tab}
      onValueChange={(chosen) =>
        chosen === 'workflows' ? openView('automations', { filter, tab: chosen }) : openList()
      }
      className="flex h-full flex-col has-data-sub-page:[&>:first-child]:hidden"
    >
      <TabsList aria-label={t('automations.title')} className="mx-auto w-[calc(100%-2rem)] max-w-180 shrink-0">
        <TabsTrigger value="scheduled">{t('automations.tabScheduled')}</TabsTrigger>
        <TabsTrigger value="workflows">{t('workflows.title')}</TabsTrigger>
      </TabsList>
      <TabsContent value="scheduled" className="min-h-0 flex-1">
        <div className="relative h-full overflow-y-auto [scrollbar-gutter:stable_both-edges]">
          <div className="@container mx-auto flex w-full max-w-188 flex-col gap-4 p-4 sm:py-6">
            {scheduleId === undefined ? (
              <AutomationsList filter={filter} onOpen={open} />
            ) : (
              <AutomationDetail
                key={scheduleId}
                scheduleId={scheduleId}
                onBack={openList}
                onCreated={(created) => open(created.scheduleId)}
              />
            )}
          </div>
        </div>
      </TabsContent>
      <TabsContent value="workflows" className="min-h-0 flex-1">
        <WorkflowsPage />
      </TabsContent>
      <Confirmation />
    </Tabs>
  )
}

/** What the person changes here is confirmed here, too. It stays in sight, wherever in a long page they have pressed. */
function Confirmation() {
  const sessionIds = useStore(confirmingSessions)
  // The Set drops repeated ids, which would clash as keys: a, b, a gives a and b. With no session
  // the box has no children, and empty:hidden takes its padding away, too.
  return (
    <div className="mx-auto flex max-h-[70%] w-full max-w-188 shrink-0 flex-col gap-4 overflow-y-auto p-4 empty:hidden">
      {[...new Set(sessionIds)].map((sessionId) => (
        <SessionApproval key={sessionId} sessionId={sessionId} />
      ))}
    </div>
  )
}
