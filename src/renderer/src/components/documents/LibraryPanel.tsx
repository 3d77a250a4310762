/*
 * Draws the documents of a library as a list of rows below a header with buttons. The tree of the
 * library holds the state: its changes come in through the store, are turned into rows, and
 * RowList calls back to draw, toggle or rename them. Whatever changes documents goes through one
 * set of actions, which the buttons, the rows and the dropping of files share. A read-only linked
 * folder loses the buttons, the drop target and renaming, but can still be read and unfolded.
 */
import type { DocumentLibrary } from '@loomdesk/ipc/areas/documents'
import { Ellipsis, FilePlus, FolderPlus } from 'lucide-react'
import { type ReactNode, useMemo } from 'react'
import { useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import {
  Button,
  cn,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuTrigger,
  EmptyState,
  IconButton,
  InlineError,
} from '../ui/index.ts'
import { RowList } from '../ui/RowList.tsx'
import { useFocusOnShow } from '../ui/useFocusOnShow.ts'
import { DescribeMenuItem } from './DescribeMenuItem.tsx'
import { documentActions } from './documentActions.ts'
import { useDocumentDrop } from './documentDrag.ts'
import { DocumentLine } from './DocumentLine.tsx'
import { canBeRenamed, type DocumentRow, libraryTreeOf, listDocumentRows } from './libraryTree.ts'
import { useLinkedFolder } from './linkedFolders.ts'

interface LibraryPanelProps {
  library: DocumentLibrary
  /** Stands above the documents. */
  children?: ReactNode
}

/** All documents of a library. Only the lines in sight are in the page. */
export function LibraryPanel({ library, children }: LibraryPanelProps) {
  const { t } = useTranslation()
  const workbench = useWorkbench()
  const view = useFocusOnShow()
  const tree = libraryTreeOf(library)
  const state = useStore(tree)
  // The rows are listed anew only for another state, so a render for some other reason, such as a
  // file dragged over the panel, keeps the same array.
  const rows = useMemo(() => listDocumentRows(state), [state])
  const actions = useMemo(() => documentActions(workbench, library), [workbench, library])
  // A library that is no linked folder has no such entry and counts as writable.
  const isReadOnly = useLinkedFolder(library)?.readOnly ?? false
  // Without a folder there is nowhere to drop to, which is how a read-only library is kept from
  // taking files.
  const { isOver, handlers } = useDocumentDrop({ actions, folder: isReadOnly ? undefined : '' })
  // The key of a row serves as its path here. Both the line itself and RowList call this.
  const toggle = (path: string) => tree.toggle(path)
  const drawRow = (row: DocumentRow, isTabStop: boolean) => (
    <DocumentLine
      {...{ row, actions, isReadOnly, isTabStop }}
      rowKey={row.key}
      indent={4}
      onToggle={() => toggle(row.key)}
    />
  )

  // An error takes the place of both the list and the hint that there is nothing. That hint also
  // waits until the state holds a folder, so with no folder and no error only the header is shown.
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- files are dropped on it
    <div ref={view} className={cn('flex h-full flex-col', isOver && 'bg-accent/8')} {...handlers}>
      <header className="flex min-h-9 shrink-0 flex-wrap items-center gap-1 px-2 py-1 pointer-coarse:min-h-12">
        {children}
        {!isReadOnly && (
          <div className="ml-auto flex gap-1">
            <IconButton
              data-autofocus
              icon={FilePlus}
              label={t('documents.newFile')}
              onClick={() => void actions.create()}
            />
            <IconButton
              icon={FolderPlus}
              label={t('documents.newFolder')}
              onClick={() => void actions.createFolder()}
            />
            <DropdownMenu>
              <DropdownMenuTrigger asChild>
                <IconButton icon={Ellipsis} label={t('documents.more')} />
              </DropdownMenuTrigger>
              <DropdownMenuContent align="end">
                <DescribeMenuItem actions={actions} />
              </DropdownMenuContent>
            </DropdownMenu>
          </div>
        )}
      </header>
      {state.error !== null && (
        <InlineError className="p-4" onRetry={tree.reload}>
          {state.error}
        </InlineError>
      )}
      {state.error === null && state.folders.size > 0 && rows.length === 0 && (
        <EmptyState
          title={t('documents.none')}
          description={t('documents.noneHint')}
          action={!isReadOnly && <Button onClick={() => void actions.create()}>{t('documents.newFile')}</Button>}
        />
      )}
      {state.error === null && rows.length > 0 && (
        <RowList
          label={t('documents.name')}
          rows={rows}
          onToggle={toggle}
          onEdit={({ entry }) => {
            // RowList can ask for an edit without any of the buttons above, so the read-only rule
            // has to be checked here as well.
            if (!isReadOnly && canBeRenamed(entry)) void actions.rename(entry)
          }}
          drawRow={drawRow}
        />
      )}
    </div>
  )
}
