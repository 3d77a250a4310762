/*
 * Draws one list out of three sources: the artifacts of a scope, the files of a document library
 * and the deliverables kept by the tools of a session. Artifacts and files become shelf items,
 * these become rows under their groups, and the kept deliverables follow below. Putting an item
 * into a group goes through `file`, whether it comes from a menu, from a drop or from a new group.
 * Artifacts are filed by their actions, while the groups of documents lie in a setting, by library
 * and path.
 */
import type { ArtifactScope } from '@loomdesk/ipc/areas/artifacts'
import type { DocumentLibrary } from '@loomdesk/ipc/areas/documents'
import { FolderPlus, Palette } from 'lucide-react'
import { useMemo, useState } from 'react'
import { temporaryFile } from '../../../../shared/documents/temporaryFile.ts'
import { useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke, isRemoteClient } from '../../ipc/index.ts'
import { Store, tellFailure, useConfigValue, useStore } from '../../store/index.ts'
import { documentActions } from '../documents/documentActions.ts'
import { libraryTreeOf } from '../documents/libraryTree.ts'
import { EmptyState, IconButton, InlineError, Spinner } from '../ui/index.ts'
import { RowList } from '../ui/RowList.tsx'
import { useFocusOnShow } from '../ui/useFocusOnShow.ts'
import { artifactActions } from './artifactActions.ts'
import { artifactFolderOf } from './artifactFolder.ts'
import { DeliverableLine } from './DeliverableLine.tsx'
import { DesignBar } from './DesignBar.tsx'
import { GroupLine } from './GroupLine.tsx'
import type { OpenTarget } from './panelTargets.ts'
import { sessionDeliverablesOf } from './sessionDeliverables.ts'
import { listKeptRows, listShelfItems, listShelfRows, type ShelfItem, type ShelfRow, TEMPORARY_GROUP } from './shelf.ts'
import { ShelfLine } from './ShelfLine.tsx'

interface ArtifactListProps {
  view: ArtifactScope
  /** Whose documents stand among the artifacts. */
  library: DocumentLibrary
  /** Whose tools have kept what stands below. */
  sessionId?: string | undefined
  onOpen(target: OpenTarget): void
}

/**
 * Made once outside the component, so that the fallback stays the same object at each drawing. A
 * new one each time would make the items be worked out anew.
 */
const nothingFiled = {}
/**
 * Stands in where there is no session. Its empty value counts as read, so the list does not wait
 * for deliverables.
 */
const nothingKept = new Store({ value: [], error: null })

/** All artifacts and documents, in the groups that the person has made. */
export function ArtifactList({ view, library, sessionId, onOpen }: ArtifactListProps) {
  const { t } = useTranslation()
  const workbench = useWorkbench()
  const page = useFocusOnShow()
  const folder = artifactFolderOf(view)
  const { value, error } = useStore(folder)
  const tree = useStore(libraryTreeOf(library))
  const kept = useStore(sessionId === undefined ? nothingKept : sessionDeliverablesOf(sessionId))
  // The setting holds the groups of all libraries, and this text is the key of the one shown here.
  const libraryKey = JSON.stringify(library)
  const [filedOfAll, setFiled, isFiledKnown] = useConfigValue('artifacts.documentCategories', nothingFiled)
  const filed = filedOfAll[libraryKey] ?? nothingFiled
  const [folded, setFolded] = useState<ReadonlySet<string>>(new Set())
  const [showsDesigns, setShowsDesigns] = useState(false)
  // Kept between drawings, as the rows receive these actions as props.
  const actions = useMemo(() => artifactActions(workbench, view), [workbench, view])
  const documents = useMemo(() => documentActions(workbench, library), [workbench, library])

  const categories = value?.categories ?? []
  // Only files can stand on the shelf, so folders are left out. As long as the artifacts have not
  // been read there are no items at all, not even documents.
  const items = useMemo(() => {
    const files = [...tree.folders.values()].flat().filter(({ kind }) => kind === 'file')
    return value ? listShelfItems({ ...value, documents: files, filed }) : []
  }, [value, tree.folders, filed])
  const rows = useMemo(
    () => [...listShelfRows(items, value?.categories ?? [], folded), ...listKeptRows(kept.value ?? [], folded)],
    [items, value, kept.value, folded],
  )
  // Each source must have an outcome before rows are shown. For documents and deliverables an
  // error is one too, so a library that fails does not hide the artifacts. The artifacts
  // themselves need a value, since groups and items hang on it.
  const isRead =
    value !== undefined &&
    (tree.folders.size > 0 || tree.error !== null) &&
    (kept.value !== undefined || kept.error !== null)
  // Gathers the errors of the three sources and the problems reported along with the artifacts, to
  // be shown as one text with a line for each.
  const problems = [
    ...(error === null ? [] : [error]),
    ...(tree.error === null ? [] : [tree.error]),
    ...(kept.error === null ? [] : [kept.error]),
    ...(value?.problems ?? []),
  ]

  const toggle = (key: string) => {
    const keys = new Set(folded)
    // `delete` returns false when the key was not in the set, and only then is it added: a folded
    // group opens, an open one folds. The copy above is needed because React compares the set by
    // identity.
    if (!keys.delete(key)) keys.add(key)
    setFolded(keys)
  }
  // Artifacts can always be handed to their actions. A document needs the setting to be known
  // first, since its group is written there, and cannot be filed from a remote client.
  const canFile = (item: ShelfItem) => item.artifact !== undefined || (isFiledKnown && !isRemoteClient)
  const file = async (item: ShelfItem, group: string) => {
    // Leaves early where nothing would change. The temporary group is never a goal: what stands in
    // it is there because of its path, and not because somebody filed it.
    if (group === item.group || group === TEMPORARY_GROUP || !canFile(item)) return
    if (item.artifact) {
      // An empty group means none, which the action takes as null.
      await actions.file(item.artifact, group || null)
      return
    }
    const { path: fromPath } = item.document
    // A temporary document that is put into a group is kept for good.
    const path = temporaryFile(fromPath)?.name ?? fromPath
    const keep = async () => {
      // The move comes first. If it fails, the setting stays as it was, and no group is noted for
      // a path that does not exist.
      if (path !== fromPath) await invoke('documents:move', { ...library, fromPath, toPath: path })
      // Works on the latest setting and replaces a single path, so the groups of other documents
      // and other libraries are kept. The new path is the key, since the document is found under
      // it from now on.
      setFiled((all) => ({ ...all, [libraryKey]: { ...all[libraryKey], [path]: group } }))
    }
    await tellFailure(keep(), t('artifacts.actionFailed'))
  }
  const fileInNewGroup = async (item: ShelfItem) => {
    const category = await actions.createCategory()
    // Without a category, as when none was made, the item stays where it is.
    if (category) await file(item, category.id)
  }
  // An artifact opens in the scope that it names itself, which need not be that of this list. A
  // document opens in the library.
  const open = ({ name, artifact, document }: ShelfItem) =>
    onOpen(
      artifact
        ? { kind: 'artifact', scope: artifact.openAs, artifactId: artifact.id, name }
        : { kind: 'document', scope: library, path: document.path, name },
    )

  const drawRow = (row: ShelfRow, isTabStop: boolean) => {
    // A row is one of three things: a kept deliverable, an item of the shelf, or else the head of
    // a group.
    if ('deliverable' in row) {
      const { artifactId, name } = row.deliverable
      return (
        <DeliverableLine
          key={row.key}
          deliverable={row.deliverable}
          isTabStop={isTabStop}
          onOpen={() => onOpen({ kind: 'deliverable', artifactId, name })}
        />
      )
    }
    return row.item ? (
      <ShelfLine
        key={row.key}
        {...{ isTabStop, categories, actions, documents }}
        item={row.item}
        isGrouped={row.parentKey !== undefined}
        onOpen={() => open(row.item)}
        onFile={canFile(row.item) ? (group) => void file(row.item, group) : undefined}
        onFileInNew={() => void fileInNewGroup(row.item)}
      />
    ) : (
      <GroupLine
        key={row.key}
        {...{ row, isTabStop, categories, actions }}
        onToggle={() => toggle(row.key)}
        onDrop={(key) => {
          // A drop brings only a key. Keys that belong to no shelf item are ignored, and so are
          // those of the deliverables, which are not among the items.
          const item = items.find((candidate) => candidate.key === key)
          if (item) void file(item, row.group)
        }}
      />
    )
  }

  // The spinner fades in only after 400 ms, so that a quick reading shows none. When the artifacts
  // cannot be read it is left out, and the error stands alone.
  return (
    <div ref={page} className="flex h-full flex-col">
      <header className="flex h-9 shrink-0 items-center justify-end gap-1 px-2 pointer-coarse:h-12">
        <h2 tabIndex={-1} className="sr-only">
          {t('artifacts.name')}
        </h2>
        <IconButton
          icon={FolderPlus}
          label={t('deliverables.newGroup')}
          onClick={() => void actions.createCategory()}
        />
        <IconButton
          icon={Palette}
          label={t('artifacts.designOfNew')}
          aria-pressed={showsDesigns}
          className="aria-pressed:bg-fg/10 aria-pressed:text-fg"
          onClick={() => setShowsDesigns(!showsDesigns)}
        />
      </header>
      {showsDesigns && <DesignBar view={view} />}
      {problems.length > 0 && (
        <InlineError
          className="max-h-40 shrink-0 overflow-y-auto px-4 py-2 whitespace-pre-line"
          onRetry={folder.reload}
        >
          {problems.join('\n')}
        </InlineError>
      )}
      {!isRead && error === null && (
        <div className="grid flex-1 animate-[fade_180ms_400ms_both] place-items-center">
          <Spinner />
        </div>
      )}
      {isRead && rows.length === 0 && <EmptyState title={t('artifacts.none')} description={t('artifacts.noneHint')} />}
      {isRead && rows.length > 0 && (
        <RowList label={t('artifacts.name')} rows={rows} onToggle={toggle} drawRow={drawRow} />
      )}
    </div>
  )
}
