/*
 * Draws a flat list of paths, each row showing name, folder and change mark. Pressing a row asks
 * for its document early, and the click that follows opens it through useWorkspaceFiles, which
 * also tells which row is current.
 */
import type { ChangedFile } from '@loomdesk/ipc/areas/git'
import { useTranslation } from '../../i18n/index.ts'
import { ListRow } from '../ui/index.ts'
import { ChangeMark } from './ChangeMark.tsx'
import { documentOf } from './fileDocuments.ts'
import { splitPath } from './filePath.ts'
import { useWorkspaceFiles } from './useWorkspaceFiles.ts'

interface FileListProps {
  sessionId: string
  /** Undefined while they are looked for. */
  paths: readonly string[] | undefined
  /**
   * Used for the marks alone. It doesn't decide which rows appear, and a path without an entry
   * here gets no mark.
   */
  changed: readonly ChangedFile[]
}

/** Files from several folders, each of which opens. */
export function FileList({ sessionId, paths, changed }: FileListProps) {
  const { t } = useTranslation()
  const { active, openFile } = useWorkspaceFiles(sessionId)
  // Undefined paths don't count as empty: undefined?.length is not 0, so a search still running
  // shows a bare list instead of “nothing found”.
  if (paths?.length === 0) return <p className="px-4 text-muted">{t('common.nothingFound')}</p>
  return (
    <ul aria-label={t('files.files')} className="h-full overflow-y-auto px-2">
      {paths?.map((path) => {
        const { name, folder } = splitPath(path)
        return (
          <li key={path}>
            <ListRow
              aria-current={path === active || undefined}
              title={path}
              // The reading begins with the press, as in the tree.
              onPointerDown={() => documentOf(sessionId, path)}
              onClick={() => openFile(path)}
              className="-outline-offset-2"
            >
              <span className="max-w-full shrink-0 truncate">{name}</span>
              <span className="min-w-0 flex-1 truncate text-secondary text-muted">{folder}</span>
              <ChangeMark kind={changed.find((file) => file.path === path)?.kind} />
            </ListRow>
          </li>
        )
      })}
    </ul>
  )
}
