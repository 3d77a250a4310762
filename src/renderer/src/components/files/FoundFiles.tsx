/*
 * Lists the paths found for a query as rows, each with the name before its folder. A click opens
 * the file through the same hook that tells which one is active, and that row is marked as
 * current.
 */
import { useTranslation } from '../../i18n/index.ts'
import { ListRow } from '../ui/index.ts'
import { splitPath } from './filePath.ts'
import { useFoundFiles } from './useFoundFiles.ts'
import { useWorkspaceFiles } from './useWorkspaceFiles.ts'

/** The files whose path has the words that somebody looks for. */
export function FoundFiles({ sessionId, query }: { sessionId: string; query: string }) {
  const { t } = useTranslation()
  const { active, openFile } = useWorkspaceFiles(sessionId)
  const paths = useFoundFiles(sessionId, query, 100)
  // Only an empty result says that nothing was found. While paths is still undefined, the empty
  // list is drawn instead.
  if (paths?.length === 0) return <p className="px-4 text-muted">{t('common.nothingFound')}</p>
  return (
    <ul aria-label={t('files.files')} className="h-full overflow-y-auto px-2">
      {paths?.map((path) => {
        const { name, folder } = splitPath(path)
        return (
          <li key={path}>
            <ListRow aria-current={path === active || undefined} title={path} onClick={() => openFile(path)}>
              <span className="max-w-full shrink-0 truncate">{name}</span>
              <span className="truncate text-secondary text-muted">{folder}</span>
            </ListRow>
          </li>
        )
      })}
    </ul>
  )
}
