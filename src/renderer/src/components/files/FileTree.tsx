/*
 * Draws the folder tree of a session as a virtual list. The tree lives in a store per session;
 * listTreeRows flattens it into rows, and toggling or reading a folder changes the store, which
 * brings new rows. Change marks are worked out separately, as a map from path to mark, and looked
 * up for each row drawn. Keyboard movement comes from useRovingRows, which shares the rows and the
 * list handle with the view.
 */
import type { ChangedFile } from '@loomdesk/ipc/areas/git'
import { ChevronRight } from 'lucide-react'
import { useEffect, useMemo, useRef } from 'react'
import { Virtuoso, type VirtuosoHandle } from 'react-virtuoso'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { cn, Icon, InlineError, ListRow, useRovingRows } from '../ui/index.ts'
import { showHiddenCharacters } from '../ui/hiddenCharacters.ts'
import { ChangeMark } from './ChangeMark.tsx'
import { documentOf } from './fileDocuments.ts'
import { fileTreeOf, listTreeRows, openWayTo, readFolder, toggleFolder, type TreeRow } from './fileTree.ts'
import { useWorkspaceFiles } from './useWorkspaceFiles.ts'

interface FileTreeProps {
  sessionId: string
  changed: readonly ChangedFile[]
}

/** All files of a session's folder. Only the lines in sight are in the page. */
export function FileTree({ sessionId, changed }: FileTreeProps) {
  const { t } = useTranslation()
  const list = useRef<VirtuosoHandle>(null)
  const tree = useStore(fileTreeOf(sessionId))
  const { active, openFile } = useWorkspaceFiles(sessionId)
  const rows = useMemo(() => listTreeRows(tree), [tree])
  const marks = useMemo(() => markWayTo(changed), [changed])
  const toggle = (path: string) => toggleFolder(sessionId, path)
  // One row at a time is the tab stop. The active file is offered as the entry, or null when no
  // file is open.
  const { tabStop, onKeyDown, onFocus } = useRovingRows({ rows, list, entry: active ?? null, onToggle: toggle })

  // The void keeps the effect from returning the result of readFolder, which React would take for
  // a cleanup.
  useEffect(() => void readFolder(sessionId, ''), [sessionId])
  // Opens the folders above the active file, so that its row exists even if the file was opened
  // from elsewhere.
  useEffect(() => {
    if (active !== undefined) openWayTo(sessionId, active)
  }, [sessionId, active])

  // Two identities are compared here: marks and the active file go by path, the tab stop by key.
  const drawRow = (_: number, row: TreeRow) => (
    <FileRow
      row={row}
      mark={marks.get(row.path)}
      isActive={row.path === active}
      isTabStop={row.key === tabStop}
      onPrepare={() => !row.isFolder && documentOf(sessionId, row.path)}
      onPress={() => (row.isFolder ? toggle(row.path) : openFile(row.path))}
    />
  )
  // This early return must stay below the hooks, since React needs them called in the same order
  // on every render.
  if (tree.error !== undefined) {
    return (
      <InlineError className="px-4 py-2" onRetry={() => readFolder(sessionId, '')}>
        {tree.error}
      </InlineError>
    )
  }
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- its lines are what is pressed
    <nav aria-label={t('files.files')} className="h-full" onKeyDown={onKeyDown} onFocus={onFocus}>
      <Virtuoso
        ref={list}
        tabIndex={-1}
        data={rows}
        computeItemKey={(_, { key }) => key}
        increaseViewportBy={200}
        initialItemCount={Math.min(rows.length, 30)}
        itemContent={drawRow}
      />
    </nav>
  )
}

type Mark = ChangedFile['kind'] | 'inside'

/**
 * Marks each changed file with its kind and every folder above it as 'inside', so a closed folder
 * still shows that something in it changed. Deleted files count too: their folders are marked
 * although ChangeMark draws nothing for the file itself.
 */
function markWayTo(changed: readonly ChangedFile[]): ReadonlyMap<string, Mark> {
  const marks = new Map<string, Mark>()
  for (const { path, kind } of changed) {
    // Cuts the path at each slash from the right: src/a/b.ts gives src/a, then src, then -1 ends
    // the loop. A file without a slash marks no folder. Stopping at 0 matters, because a search
    // from -1 would find a leading slash again without end.
    for (let end = path.lastIndexOf('/'); end > 0; end = path.lastIndexOf('/', end - 1)) {
      marks.set(path.slice(0, end), 'inside')
    }
    marks.set(path, kind)
  }
  return marks
}

interface FileRowProps {
  row: TreeRow
  mark: Mark | undefined
  isActive: boolean
  isTabStop: boolean
  /** The reading begins with the press, and is mostly over when the finger leaves the button. */
  onPrepare(): void
  onPress(): void
}

/**
 * An undefined isOpen means the row cannot be opened: it gets an empty space as wide as the arrow
 * column instead of an arrow, and no aria-expanded. Depth indents by 12 pixels a level, so depth 2
 * gives 32.
 */
function FileRow({ row: { key, name, depth, isOpen }, mark, isActive, isTabStop, onPrepare, onPress }: FileRowProps) {
  return (
    <div data-row={key} className="px-2">
      <ListRow
        aria-current={isActive || undefined}
        aria-expanded={isOpen}
        tabIndex={isTabStop ? 0 : -1}
        onPointerDown={onPrepare}
        onClick={onPress}
        style={{ paddingLeft: depth * 12 + 8 }}
        className="gap-1 -outline-offset-2"
      >
        {isOpen === undefined ? (
          <span className="w-3 shrink-0" />
        ) : (
          <Icon
            icon={ChevronRight}
            size="xs"
            className={cn('text-subtle transition-transform', isOpen && 'rotate-90')}
          />
        )}
        <span className="min-w-0 flex-1 truncate" title={name}>
          {showHiddenCharacters(name)}
        </span>
        <ChangeMark kind={mark} />
      </ListRow>
    </div>
  )
}
