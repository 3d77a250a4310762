/*
 * Draws one line of a documents branch in the sidebar, which takes one of three forms: an entry of
 * the library, a failure to read it, or the library itself. The forms are tried in that order, and
 * the hooks run before the first of them returns, since React needs the same hooks on each render.
 * Actions, indent and the read-only state are worked out once here and shared by the forms.
 */
import { ChevronRight, FolderSymlink, LibraryBig, Lock, RotateCw } from 'lucide-react'
import { useMemo } from 'react'
import { type BranchLineState, useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { folderNameOf } from '../folders/index.ts'
import { cn, Icon, ListRow } from '../ui/index.ts'
import { SidebarLine } from '../ui/SidebarLine.tsx'
import { documentActions } from './documentActions.ts'
import type { DocumentBranchLine as Line } from './documentBranch.ts'
import { useDocumentDrop } from './documentDrag.ts'
import { DocumentLine } from './DocumentLine.tsx'
import { LibraryMenuItems } from './LibraryMenuItems.tsx'
import { libraryTreeOf } from './libraryTree.ts'

/** A line of the sidebar for the documents of a folder or a project. */
export function DocumentBranchLine({ line, isInProject, isTabStop }: BranchLineState<Line>) {
  const { t } = useTranslation()
  const workbench = useWorkbench()
  // A line may come without a toggle, and then a click on it does nothing.
  const { key, library, depth, linked, row, error, isOpen = false, toggle = () => {} } = line
  const isReadOnly = linked?.readOnly ?? false
  const actions = useMemo(() => documentActions(workbench, library), [workbench, library])
  // The empty string names the top folder of the library as the target, while undefined stands for
  // no target and is used when the linked folder is read-only.
  const { isOver, handlers } = useDocumentDrop({ actions, folder: isReadOnly ? undefined : '' })
  // Each level adds 16 pixels: at depth 2 inside a project the line starts at 38 + 32 = 70.
  const indent = (isInProject ? 38 : 22) + depth * 16
  if (row) {
    return <DocumentLine {...{ row, actions, indent, isTabStop, isReadOnly }} rowKey={key} onToggle={toggle} />
  }
  // A click on the message reads the library's tree again. The 18 extra pixels move the line in
  // from where the library's own line starts.
  if (error !== undefined) {
    return (
      <div data-row={key} className="mx-2">
        <ListRow
          tabIndex={isTabStop ? 0 : -1}
          title={error}
          onClick={() => void libraryTreeOf(library).reload()}
          style={{ paddingLeft: indent + 18 }}
          className="text-muted"
        >
          <Icon icon={RotateCw} />
          <span className="truncate">{error}</span>
        </ListRow>
      </div>
    )
  }
  // A linked folder goes by its own name, with the full path given as its description. Other
  // libraries share one general name.
  const name = linked ? folderNameOf(linked.path) : t('documents.name')
  return (
    <SidebarLine
      rowKey={key}
      isTabStop={isTabStop}
      name={name}
      describe={() => linked?.path ?? ''}
      menu={<LibraryMenuItems {...{ library, linked, actions }} />}
      className={cn('mx-2', isOver && 'rounded-control bg-accent/15')}
      {...handlers}
    >
      <ListRow
        aria-expanded={isOpen}
        onClick={toggle}
        style={{ paddingLeft: indent }}
        className="gap-1.5 pointer-coarse:pr-11 group-hover/line:pr-7 group-has-focus-visible/line:pr-7 group-has-data-[state=open]/line:pr-7"
      >
        <Icon icon={ChevronRight} size="xs" className={cn('text-subtle transition-transform', isOpen && 'rotate-90')} />
        <Icon icon={linked ? FolderSymlink : LibraryBig} className="text-subtle" />
        <span className="ml-0.5 truncate">{name}</span>
        {isReadOnly && <Icon icon={Lock} size="xs" label={t('documents.readOnly')} className="text-subtle" />}
      </ListRow>
    </SidebarLine>
  )
}
