/*
 * Draws a document or folder as a sidebar line that can be opened, dragged, dropped on and given a
 * menu. The folder for temporary files is a special case throughout: it has a translated name and
 * an icon of its own, and can be neither dragged nor used as a drop target. The menu is built from
 * the same entry and offers what the entry's kind, its place and the library's read-only state
 * allow.
 */
import { ChevronRight, ClockFading, FilePlus, FolderOpen, FolderPlus, Pencil, Pin, Trash2 } from 'lucide-react'
import { TEMPORARY_DIRECTORY, temporaryFile } from '../../../../shared/documents/temporaryFile.ts'
import { formatEnd } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { isRemoteClient } from '../../ipc/index.ts'
import { useStore } from '../../store/index.ts'
import { cn, DropdownMenuItem, DropdownMenuSeparator, Icon, ListRow } from '../ui/index.ts'
import { showHiddenCharacters } from '../ui/hiddenCharacters.ts'
import { SidebarLine } from '../ui/SidebarLine.tsx'
import type { DocumentActions } from './documentActions.ts'
import { startDocumentDrag, useDocumentDrop } from './documentDrag.ts'
import { documentIcon } from './documentKind.ts'
import { isSameLibrary } from './libraries.ts'
import { canBeRenamed, type DocumentRow } from './libraryTree.ts'
import { documentInView } from './openDocuments.ts'

interface DocumentLineProps {
  /** Tells it from all other lines of the list. */
  rowKey: string
  /**
   * Carries the entry together with its depth in the tree and whether it is open.
   */
  row: DocumentRow
  /** How far the library itself stands from the edge, in pixels. */
  indent: number
  isTabStop: boolean
  isReadOnly?: boolean
  actions: DocumentActions
  onToggle(): void
}

/** A document or a folder of them. */
export function DocumentLine(props: DocumentLineProps) {
  const { rowKey, row, indent, isTabStop, isReadOnly = false, actions, onToggle } = props
  const { t } = useTranslation()
  const { entry, depth, isOpen } = row
  const { path, kind } = entry
  const isFolder = kind === 'folder'
  // True for the temporary folder itself, not for the files in it.
  const isTemporary = path === TEMPORARY_DIRECTORY
  const name = isTemporary ? t('documents.temporary') : showHiddenCharacters(entry.name)
  // Set for files whose path marks them as temporary, and undefined for the rest. It feeds the
  // description that says how long the file stays.
  const expiresAt = temporaryFile(path)?.expiresAt
  // The path alone is not enough, since two libraries can hold a document at the same path.
  const isShown = useStore(
    documentInView,
    (shown) => shown?.path === path && isSameLibrary(shown.library, actions.library),
  )
  // Drops are taken by folders alone. A plain document, the temporary folder and anything in a
  // read-only library pass undefined and so offer no target.
  const { isOver, handlers } = useDocumentDrop({
    actions,
    folder: isFolder && !isTemporary && !isReadOnly ? path : undefined,
  })
  return (
    <SidebarLine
      rowKey={rowKey}
      isTabStop={isTabStop}
      name={name}
      describe={() => (expiresAt === undefined ? '' : t('documents.until', { time: formatEnd(expiresAt) }))}
      menu={<DocumentMenuItems entry={entry} actions={actions} isReadOnly={isReadOnly} />}
      className={cn('mx-2', isOver && 'rounded-control bg-accent/15')}
      onDragStart={isTemporary ? undefined : (event) => startDocumentDrag(event, actions.library, path)}
      {...handlers}
    >
      <ListRow
        aria-current={isShown ? 'page' : undefined}
        aria-expanded={isOpen}
        onClick={() => (isFolder ? onToggle() : actions.open(path))}
        style={{ paddingLeft: indent + depth * 16 }}
        className="gap-1.5 pointer-coarse:pr-11 group-hover/line:pr-7 group-has-focus-visible/line:pr-7 group-has-data-[state=open]/line:pr-7"
      >
        {isFolder ? (
          <Icon
            icon={ChevronRight}
            size="xs"
            className={cn('text-subtle transition-transform', isOpen && 'rotate-90')}
          />
        ) : (
          <span className="w-3 shrink-0" />
        )}
        <Icon icon={isTemporary ? ClockFading : documentIcon(entry)} className="text-subtle" />
        <span className="ml-0.5 truncate">{name}</span>
      </ListRow>
    </SidebarLine>
  )
}

/**
 * The entries depend on one another for their order: making things in a folder comes first, and
 * deleting stands last behind a separator. Revealing is left out on a remote client. Keeping a
 * temporary file is offered without regard to the read-only state, unlike renaming and deleting.
 */
function DocumentMenuItems({
  entry,
  actions,
  isReadOnly,
}: Pick<DocumentLineProps, 'actions' | 'isReadOnly'> & Pick<DocumentRow, 'entry'>) {
  const { t } = useTranslation()
  const { path, kind } = entry
  // Here the word means a file that expires, judged by its path, while in the line above it means
  // the folder that holds such files.
  const isTemporary = temporaryFile(path) !== null
  return (
    <>
      {kind === 'folder' && !isReadOnly && path !== TEMPORARY_DIRECTORY && (
        <>
          <DropdownMenuItem asks icon={FilePlus} onSelect={() => void actions.create(path)}>
            {t('documents.newFile')}
          </DropdownMenuItem>
          <DropdownMenuItem asks icon={FolderPlus} onSelect={() => void actions.createFolder(path)}>
            {t('documents.newFolder')}
          </DropdownMenuItem>
        </>
      )}
      {isTemporary && (
        <DropdownMenuItem icon={Pin} onSelect={() => void actions.keep(entry)}>
          {t('documents.keep')}
        </DropdownMenuItem>
      )}
      {!isRemoteClient && (
        <DropdownMenuItem icon={FolderOpen} onSelect={() => actions.reveal(entry)}>
          {t('documents.reveal')}
        </DropdownMenuItem>
      )}
      {!isReadOnly && canBeRenamed(entry) && (
        <DropdownMenuItem asks icon={Pencil} onSelect={() => void actions.rename(entry)}>
          {t('documents.renameItem')}
        </DropdownMenuItem>
      )}
      {!isReadOnly && (
        <>
          <DropdownMenuSeparator />
          <DropdownMenuItem icon={Trash2} danger onSelect={() => actions.remove(entry)}>
            {t('documents.delete')}
          </DropdownMenuItem>
        </>
      )}
    </>
  )
}
