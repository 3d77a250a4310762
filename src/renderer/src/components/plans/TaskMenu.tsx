/*
 * Draws the entries of one task's dropdown menu and hands each choice to a callback in `actions`,
 * so nothing is stored or sent from here. The task's status decides which of the first entries
 * appear, and the list of agent names decides whether there is a submenu for choosing one.
 * Details, dependencies and dropping are offered whatever the status is.
 */
import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import { Bot, Check, CircleSlash, MessageSquareShare, Pencil, RotateCcw, Waypoints } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import {
  DropdownMenuItem,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
} from '../ui/index.ts'
import { chosenOf } from './taskChoices.ts'
import type { TaskActions } from './PlanTask.tsx'
import { useAgentNames } from '../profiles/profilesOf.ts'

/** What people do with one task. */
export function TaskMenu({ item, actions }: { item: PlanItem; actions: TaskActions }) {
  const { t } = useTranslation()
  const { id, status } = item
  // An empty list leaves out the whole submenu. Inside it the empty string stands for no chosen
  // agent, as radio values are strings, and `name || null` turns it into null before setAgent gets
  // it.
  const agents = useAgentNames(actions.workerId, actions.folder)
  // Any status but these two offers to reopen the task, which sets it to pending. A done task thus
  // gets Reopen alone, a pending one Mark done, and a dropped one both. Sending also needs a
  // worker.
  const isOpen = status === 'pending' || status === 'in_progress'
  return (
    <>
      {status !== 'done' && (
        <DropdownMenuItem icon={Check} onSelect={() => actions.setStatus(id, 'done')}>
          {t('planPanel.markDone')}
        </DropdownMenuItem>
      )}
      {!isOpen && (
        <DropdownMenuItem icon={RotateCcw} onSelect={() => actions.setStatus(id, 'pending')}>
          {t('planPanel.reopen')}
        </DropdownMenuItem>
      )}
      {status !== 'done' && actions.workerId !== undefined && (
        <DropdownMenuItem icon={MessageSquareShare} onSelect={() => actions.send(item)}>
          {t('planPanel.send')}
        </DropdownMenuItem>
      )}
      <DropdownMenuSeparator />
      <DropdownMenuItem asks icon={Pencil} onSelect={() => actions.openDetails(item)}>
        {t('planPanel.details')}
      </DropdownMenuItem>
      <DropdownMenuItem asks icon={Waypoints} onSelect={() => actions.openDependencies(item)}>
        {t('planPanel.dependencies')}
      </DropdownMenuItem>
      {agents.length > 0 && (
        <DropdownMenuSub>
          <DropdownMenuSubTrigger icon={Bot}>{t('planPanel.agent')}</DropdownMenuSubTrigger>
          <DropdownMenuSubContent>
            <DropdownMenuRadioGroup
              value={chosenOf(item, 'agent') ?? ''}
              onValueChange={(name) => actions.setAgent(id, name || null)}
            >
              <DropdownMenuRadioItem value="">{t('planPieces.agentAuto')}</DropdownMenuRadioItem>
              {agents.map((name) => (
                <DropdownMenuRadioItem key={name} value={name}>
                  {name}
                </DropdownMenuRadioItem>
              ))}
            </DropdownMenuRadioGroup>
          </DropdownMenuSubContent>
        </DropdownMenuSub>
      )}
      <DropdownMenuSeparator />
      <DropdownMenuItem icon={CircleSlash} onSelect={() => actions.drop(item)}>
        {t('planPanel.drop')}
      </DropdownMenuItem>
    </>
  )
}
