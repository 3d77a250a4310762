import { ChevronRight } from 'lucide-react'
import { useDeferredValue, useEffect, useMemo, useRef, useState } from 'react'
import { Virtuoso, type VirtuosoHandle } from 'react-virtuoso'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { cn, Icon, InlineError, ListRow, SearchInput, useRovingRows } from '../ui/index.ts'
import { fileTreeOf, listTreeRows, openWayTo, readFolder, toggleFolder, type TreeRow } from './fileTree.ts'
import { FoundFiles } from './FoundFiles.tsx'
import { useFollowedFiles } from './useFollowedFiles.ts'
import { useWorkspaceFiles } from './useWorkspaceFiles.ts'

/** The files of a session's folder, and a field that finds them by name. */
export function FileTreePanel({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  useFollowedFiles(sessionId)
  const [query, setQuery] = useState('')
  const searched = useDeferredValue(query.trim())
  return (
    <div className="flex h-full flex-col">
      <SearchInput
        label={t('files.search')}
        value={query}
        onChange={(event) => setQuery(event.target.value)}
        className="mx-2 mb-2 shrink-0"
      />
      <div className="min-h-0 flex-1">
        {searched ? <FoundFiles sessionId={sessionId} query={searched} /> : <FileTree sessionId={sessionId} />}
      </div>
    </div>
  )
}

function FileTree({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const list = useRef<VirtuosoHandle>(null)
  const tree = useStore(fileTreeOf(sessionId))
  const { active, openFile } = useWorkspaceFiles(sessionId)
  const rows = useMemo(() => listTreeRows(tree), [tree])
  const toggle = (path: string) => toggleFolder(sessionId, path)
  const { tabStop, onKeyDown, onFocus } = useRovingRows({ rows, list, entry: active ?? null, onToggle: toggle })

  useEffect(() => void readFolder(sessionId, ''), [sessionId])
  useEffect(() => {
    if (active !== undefined) openWayTo(sessionId, active)
  }, [sessionId, active])

  const drawRow = (_: number, row: TreeRow) => (
    <FileRow
      row={row}
      isActive={row.path === active}
      isTabStop={row.key === tabStop}
      onPress={() => (row.isFolder ? toggle(row.path) : openFile(row.path))}
    />
  )
  if (tree.error !== undefined) return <InlineError className="px-4 py-2">{tree.error}</InlineError>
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

interface FileRowProps {
  row: TreeRow
  isActive: boolean
  isTabStop: boolean
  onPress(): void
}

function FileRow({ row: { key, name, depth, isOpen }, isActive, isTabStop, onPress }: FileRowProps) {
  return (
    <div data-row={key} className="px-2">
      <ListRow
        aria-current={isActive || undefined}
        aria-expanded={isOpen}
        tabIndex={isTabStop ? 0 : -1}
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
        <span className="truncate" title={name}>
          {name}
        </span>
      </ListRow>
    </div>
  )
}
