import { EmptyState } from '../ui/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { EditorPane } from './EditorPane.tsx'
import { FileTabs } from './FileTabs.tsx'
import { useWorkspaceFiles } from './useWorkspaceFiles.ts'

/** The open files of a session, one at a time. */
export function FilesSide({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const { active } = useWorkspaceFiles(sessionId)
  if (active === undefined) return <EmptyState title={t('files.noneOpen')} description={t('files.noneOpenHint')} />
  return (
    <div className="flex h-full flex-col">
      <FileTabs sessionId={sessionId} />
      <div className="min-h-0 flex-1">
        <EditorPane key={active} sessionId={sessionId} path={active} />
      </div>
    </div>
  )
}
