/*
 * Draws the top of a checklist: the project it belongs to, its title, the count of finished tasks
 * and a menu for the list as a whole. The menu only sets which dialog is open, and the dialogs
 * then act on `checklist`, while everything displayed is read from `shown`. Writing is needed for
 * the menu at all, and deletion asks for a further permission on top.
 */
import type { ChecklistDetail } from '@loomdesk/ipc/areas/checklist'
import { Ellipsis, ListPlus, Pencil, Trash2 } from 'lucide-react'
import { useContext, useState } from 'react'
import { CircumstancesContext } from '../../contributions/index.ts'
import { i18n, languages, useTranslation } from '../../i18n/index.ts'
import { useProject } from '../projects/projects.ts'
import { useCanWrite } from '../projects/useCanWrite.ts'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
  IconButton,
  Progress,
} from '../ui/index.ts'
import type { Checklist } from './checklist.ts'
import { DeleteChecklistDialog } from './DeleteChecklistDialog.tsx'
import { ExportItem } from './ExportItem.tsx'
import { NameDialog } from './NameDialog.tsx'
import { countTasks } from './taskOrder.ts'

interface ChecklistHeaderProps {
  checklist: Checklist
  shown: ChecklistDetail
  onDeleted(): void
}

/** Its name, how far it is, and what can be done with all of it. */
export function ChecklistHeader({ checklist, shown, onDeleted }: ChecklistHeaderProps) {
  const { t } = useTranslation()
  const canWrite = useCanWrite()
  // There may be no project here. Then its title is left out, and so is the export, which also
  // needs a `repoPath`.
  const { project } = useProject(checklist.projectId)
  const { permissions } = useContext(CircumstancesContext)
  const [dialog, setDialog] = useState<'createGroup' | 'rename' | 'delete'>()
  const close = () => setDialog(undefined)
  // `||` and not `??`, because `nameChecklist` answers an empty string for a list nobody has
  // named. Such a list is shown with the default name in the reader's language, whichever language
  // it was created in. The rename dialog starts from the stored title instead.
  const title = nameChecklist(shown.title) || t('project.untitledChecklist')
  // Counts the tasks of all groups together. With a total of 0, both the numbers and the progress
  // bar are left out.
  const { done, total } = countTasks(shown.items)
  // `createCategory` and `rename` are handed over as bare functions, so they must work without
  // being called on `checklist`. Turning them into methods that rely on `this` would break both
  // dialogs.
  return (
    <header className="pt-2 pr-2 pb-2 pl-3">
      {project && <p className="truncate text-secondary text-muted">{project.title}</p>}
      <div className="flex items-center gap-2">
        <h2 className="min-w-0 flex-1 text-title font-semibold line-clamp-4 wrap-anywhere">{title}</h2>
        {total > 0 && (
          <span className="text-secondary text-muted tabular-nums">
            {done}/{total}
          </span>
        )}
        {canWrite && (
          <DropdownMenu>
            <DropdownMenuTrigger asChild>
              <IconButton icon={Ellipsis} label={t('checklists.menu')} />
            </DropdownMenuTrigger>
            <DropdownMenuContent align="end">
              <DropdownMenuItem asks icon={ListPlus} onSelect={() => setDialog('createGroup')}>
                {t('checklists.newGroup')}
              </DropdownMenuItem>
              <DropdownMenuItem asks icon={Pencil} onSelect={() => setDialog('rename')}>
                {t('checklists.renameList')}
              </DropdownMenuItem>
              {project?.repoPath && <ExportItem shown={shown} />}
              {permissions.includes('project:archive') && (
                <>
                  <DropdownMenuSeparator />
                  <DropdownMenuItem icon={Trash2} danger onSelect={() => setDialog('delete')}>
                    {t('checklists.delete')}
                  </DropdownMenuItem>
                </>
              )}
            </DropdownMenuContent>
          </DropdownMenu>
        )}
      </div>
      {total > 0 && (
        <Progress value={done} total={total} label={t('checklists.progress')} className="mt-2 mr-1 w-auto" />
      )}
      {dialog === 'createGroup' && (
        <NameDialog
          title={t('checklists.newGroup')}
          label={t('checklists.groupName')}
          action={t('checklists.create')}
          onSave={checklist.createCategory}
          onClose={close}
        />
      )}
      {dialog === 'rename' && (
        <NameDialog
          title={t('checklists.renameList')}
          label={t('checklists.listName')}
          initial={shown.title}
          action={t('checklists.rename')}
          onSave={checklist.rename}
          onClose={close}
        />
      )}
      {dialog === 'delete' && <DeleteChecklistDialog {...{ checklist, title, onDeleted }} onClose={close} />}
    </header>
  )
}

/** Empty for one that still has the name that new ones are given, in whatever language. */
function nameChecklist(title: string): string {
  // Compares the stored title exactly, before any trimming. A default name with a space added
  // counts as chosen by a person, and one typed by hand counts as given.
  const isGiven = languages.some((lng) => i18n.t('project.untitledChecklist', { lng }) === title)
  // A title made of spaces alone also ends up empty here, and so gets the default name from the
  // caller.
  return isGiven ? '' : title.trim()
}
