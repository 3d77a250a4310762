/*
 * Puts a search field and a filter for changed files above the list, and chooses which view fills
 * the rest. The filter comes first and searches within the changed files; without it, a query
 * shows found files and an empty query shows the tree. The changed files are read once here and
 * passed to every view for their marks.
 */
import { FileDiff } from 'lucide-react'
import { useDeferredValue, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { IconButton, SearchInput } from '../ui/index.ts'
import { matchesPath } from '../../../../shared/matchesPath.ts'
import { changedFilesOf } from './changedFiles.ts'
import { FileList } from './FileList.tsx'
import { FileTree } from './FileTree.tsx'
import { useFollowedFiles } from './useFollowedFiles.ts'
import { useFoundFiles } from './useFoundFiles.ts'

/** The files of a session's folder: all of them, those that have changed, or those whose name somebody remembers. */
export function FileTreePanel({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  useFollowedFiles(sessionId)
  // Until the store has a value, the files count as unchanged and the filter button is absent.
  const { value: changed = [] } = useStore(changedFilesOf(sessionId))
  const [query, setQuery] = useState('')
  const [hasOnlyChanged, setOnlyChanged] = useState(false)
  // Deferred, so the field keeps up with typing while the list may lag behind. Spaces alone count
  // as no query.
  const searched = useDeferredValue(query.trim())

  const drawFiles = () => {
    const lists = { sessionId, changed }
    // The second condition matters when the last change disappears: the button goes with it, and
    // without this check the person would be left in an empty list with no way to turn the filter
    // off.
    if (hasOnlyChanged && changed.length > 0) {
      // Deleted files are dropped because the rows of FileList open what they name.
      const found = changed.filter(({ path, kind }) => kind !== 'deleted' && matchesPath(path, searched))
      return <FileList {...lists} paths={found.map(({ path }) => path)} />
    }
    return searched ? <FoundFiles {...lists} query={searched} /> : <FileTree {...lists} />
  }
  return (
    <div className="flex h-full flex-col">
      <div className="flex shrink-0 items-center gap-1 px-2 pb-2">
        <SearchInput
          label={t('files.search')}
          value={query}
          onChange={(event) => setQuery(event.target.value)}
          className="min-w-0 flex-1"
        />
        {changed.length > 0 && (
          <IconButton
            icon={FileDiff}
            label={t('files.onlyChanged')}
            aria-pressed={hasOnlyChanged}
            className="aria-pressed:bg-fg/10 aria-pressed:text-fg"
            onClick={() => setOnlyChanged(!hasOnlyChanged)}
          />
        )}
      </div>
      <div className="min-h-0 flex-1">{drawFiles()}</div>
    </div>
  )
}

type FoundFilesProps = Omit<Parameters<typeof FileList>[0], 'paths'> & { query: string }

/**
 * A component of its own, so the search hook runs only while there is a query. At most 100 paths
 * are asked for.
 */
function FoundFiles({ query, ...rest }: FoundFilesProps) {
  return <FileList {...rest} paths={useFoundFiles({ sessionId: rest.sessionId }, query, 100)} />
}
