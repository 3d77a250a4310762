/*
 * Lists what is known of a task: what blocks it, its note, its criterion, its agent, pictures and
 * attached paths, then a button for the details. Parts without content are left out, except for
 * the criterion, whose place is taken by a hint when the task needs refinement. The agent is drawn
 * as pinned only if chosenOf finds a choice for it.
 */
import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import { Paperclip } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { AgentChip, Button, Icon } from '../ui/index.ts'
import { chosenOf } from './taskChoices.ts'
import { needsRefinement } from './planRows.ts'

interface TaskFactsProps {
  item: PlanItem
  /** The whole note. The line above may have shown its beginning. */
  note: string | undefined
  /**
   * The titles of the unmet tasks, already joined into one text. Undefined or empty means that no
   * warning is drawn.
   */
  blockedBy: string | undefined
  onEdit(item: PlanItem): void
}

/** What stands below the title of an open task. */
export function TaskFacts({ item, note, blockedBy, onEdit }: TaskFactsProps) {
  const { t } = useTranslation()
  // Both lists may be missing from an item. The empty defaults let the code below measure and map
  // them without asking first.
  const { doneWhen, agent, images = [], attachments = [] } = item
  return (
    <div className="flex flex-col items-start gap-1.5 pr-3 pb-2 pl-5.5 text-secondary text-muted">
      {blockedBy && <p className="text-pretty text-warning">{t('planPanel.blockedBy', { tasks: blockedBy })}</p>}
      {note && <p className="wrap-anywhere whitespace-pre-wrap">{note}</p>}
      <p className="wrap-anywhere whitespace-pre-wrap">
        {needsRefinement(item) ? t('planPanel.needsRefinement') : t('planPanel.doneWhen', { criterion: doneWhen })}
      </p>
      {agent && <AgentChip agent={agent} pinned={chosenOf(item, 'agent') !== null} />}
      {images.length > 0 && (
        <ul className="flex flex-wrap gap-2">
          {images.map((image, index) => (
            // oxlint-disable-next-line react/no-array-index-key -- the same picture may be there twice
            <li key={index}>
              <img src={image} alt="" className="max-h-40 rounded-block border border-border" />
            </li>
          ))}
        </ul>
      )}
      {attachments.map((path) => (
        <span key={path} className="flex min-w-0 items-center gap-1 font-mono">
          <Icon icon={Paperclip} size="xs" />
          <span className="wrap-anywhere">{path}</span>
        </span>
      ))}
      <Button
        variant="ghost"
        size="sm"
        className="-ml-2"
        onClick={(event) => {
          // A click on the area around the button closes the task.
          event.stopPropagation()
          onEdit(item)
        }}
      >
        {t('planPanel.details')}
      </Button>
    </div>
  )
}
