import { useTranslation } from '../../i18n/index.ts'
import { ClosableTabs } from '../ui/index.ts'
import { useWorkspaceFiles } from './useWorkspaceFiles.ts'
import { closeFile } from './closeFile.ts'

/** The open files of a session in a row. */
export function FileTabs({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const { paths, active, openFile } = useWorkspaceFiles(sessionId)
  const names = paths.map(nameOf)
  return (
    <ClosableTabs
      label={t('files.open')}
      tabs={paths.map((path, index) => ({
        id: path,
        // Several files may be called "index.ts".
        name: names.indexOf(names[index]!) === names.lastIndexOf(names[index]!) ? names[index]! : path,
        title: path,
      }))}
      active={active}
      nameClosing={(name) => t('files.close', { name })}
      onChoose={openFile}
      onClose={(path) => closeFile(sessionId, path)}
    />
  )
}

const nameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1)
