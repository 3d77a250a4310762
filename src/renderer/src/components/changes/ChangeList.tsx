/*
 * Shows changes as one virtual list in which file headers, lines and comments are rows alike. The
 * rows are derived from the changes, the folded files and the waiting comments, and each is drawn
 * by its kind. The header copy at the top, the scrolling and the walk with the keys work on that
 * same array, so they agree about keys and positions.
 */
import type { LineComment } from '@loomdesk/ipc/areas/comment'
import type { ChangedFile } from '@loomdesk/ipc/areas/git'
import { useContext, useMemo, useRef, useState } from 'react'
import { Virtuoso, type VirtuosoHandle } from 'react-virtuoso'
import { CircumstancesContext } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { tellFailure } from '../../store/index.ts'
import { useRovingRows } from '../ui/useRovingRows.ts'
import { ChangeLine } from './ChangeLine.tsx'
import { commentKey, type ChangeRow, type FileRow, isAbout, listChangeRows } from './changeRows.ts'
import { showLines, type Changes } from './changesOf.ts'
import { isWaiting } from './commentsOf.ts'
import { CommentText } from './CommentText.tsx'
import { FileHeader } from './FileHeader.tsx'
import { useTopOfPage } from './useTopOfPage.ts'

/** In pixels. */
const LINE_HEIGHT = 20

interface ChangeListProps {
  sessionId: string
  changes: Changes
  comments: readonly LineComment[]
  onOpenFile(path: string): void
}

export function ChangeList({ sessionId, changes, comments, onOpenFile }: ChangeListProps) {
  const { t } = useTranslation()
  const canComment = useContext(CircumstancesContext).permissions.includes('project:approve')
  const [folded, setFolded] = useState<ReadonlySet<string>>(new Set())
  const waiting = useMemo(() => comments.filter(isWaiting), [comments])
  // The waiting comments are memoized above because a fresh array at each render would build these
  // rows anew each time, and with them the input of the list and both hooks.
  const rows = useMemo(() => listChangeRows(changes, folded, waiting), [changes, folded, waiting])
  // Takes sent comments too, not just waiting ones. The keys have the form of row.key, by which
  // drawRow looks them up.
  const commentsByLine = useMemo(() => Map.groupBy(comments, commentKey), [comments])

  const list = useRef<VirtuosoHandle>(null)
  const { topFile, setScroller, measure, measureSoon } = useTopOfPage(rows, list)

  const toggle = (file: ChangedFile, isLarge: boolean) => {
    // A press on a large file asks for its lines and leaves the folded files as they are.
    if (isLarge) {
      void tellFailure(showLines(sessionId, file), t('changes.readFailed'))
      return
    }
    // React skips the render if it gets the same object back, so the set is copied. delete tells
    // whether the path was in it: the first press on a.ts adds it, the second takes it out.
    const next = new Set(folded)
    if (!next.delete(file.path)) next.add(file.path)
    setFolded(next)
  }
  const { tabStop, onKeyDown, onFocus } = useRovingRows<ChangeRow & { isOpen?: boolean; parentKey?: string }>({
    rows,
    list,
    entry: null,
    onToggle(key) {
      const row = rows.find((one) => one.key === key)
      if (row?.kind === 'file') toggle(row.file, row.isLarge)
    },
  })

  // The copy over the list gets no tab stop, or the same header would be reached twice.
  const drawFile = ({ key, file, isOpen, isLarge }: FileRow, isCopy = false) => (
    <FileHeader
      file={file}
      isOpen={isOpen}
      isLarge={isLarge}
      isTabStop={!isCopy && key === tabStop}
      onToggle={() => {
        // The real header may have scrolled out of view, so the list goes back to it before its
        // lines fold away.
        if (isCopy) list.current?.scrollToIndex(rows.findIndex((row) => row.key === key))
        toggle(file, isLarge)
      }}
      onOpenFile={() => onOpenFile(file.path)}
    />
  )
  const drawRow = (row: ChangeRow) => {
    if (row.kind === 'file') {
      return (
        <div data-row={row.key} className="pt-2">
          {drawFile(row)}
        </div>
      )
    }
    if (row.kind === 'comment') {
      return (
        <div data-row={row.key} className="px-3 pt-2">
          <p className="font-mono text-secondary wrap-anywhere text-muted">
            {row.comment.file}:{row.comment.line}
          </p>
          {row.comment.code !== undefined && (
            <p className="font-mono text-code whitespace-pre-wrap wrap-anywhere">{row.comment.code}</p>
          )}
          <CommentText sessionId={sessionId} comment={row.comment} />
        </div>
      )
    }
    // The key finds the comments of this place. isAbout then judges them by the text that the line
    // has now, since the same place can hold other text after an edit.
    const said = commentsByLine.get(row.key)?.filter((comment) => isAbout(comment, row.line.text))
    return (
      <ChangeLine
        sessionId={sessionId}
        row={row}
        comments={said}
        canComment={canComment}
        isTabStop={row.key === tabStop}
      />
    )
  }
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the keys are meant for the buttons inside
    <div className="relative h-full bg-canvas" onKeyDown={onKeyDown} onFocus={onFocus}>
      {topFile && (
        <div aria-hidden className="absolute inset-x-0 top-0 z-10">
          {drawFile(topFile, true)}
        </div>
      )}
      <Virtuoso
        ref={list}
        scrollerRef={setScroller}
        onScroll={measure}
        rangeChanged={measureSoon}
        tabIndex={-1}
        className="h-full"
        data={rows}
        computeItemKey={(_, { key }) => key}
        itemContent={(_, row) => drawRow(row)}
        defaultItemHeight={LINE_HEIGHT}
        initialItemCount={Math.min(rows.length, Math.ceil(window.innerHeight / LINE_HEIGHT))}
        increaseViewportBy={400}
      />
    </div>
  )
}
