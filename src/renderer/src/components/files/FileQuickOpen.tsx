import { FileText } from 'lucide-react'
import { useDeferredValue, useState } from 'react'
import { useWorkbench, type DialogProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { PaletteDialog } from '../../contributions/PaletteDialog.tsx'
import { shortcutFromKeyboardEvent } from '../../contributions/keybindings.ts'
import { useWorkspaceKeybindings } from '../../contributions/useWorkspaceKeybindings.ts'
import { matchesPath } from '../../../../shared/matchesPath.ts'
import { readFileMention } from '../ui/fileMention.ts'
import { focusFile } from './focusFile.ts'
import { splitPath } from './filePath.ts'
import { openFilesOf } from './openFiles.ts'
import { useFoundFiles } from './useFoundFiles.ts'
import { openWorkspaceFile } from './useWorkspaceFiles.ts'

const maxFound = 30

/** Goes to a file of the session by what people remember of its path. */
export function FileQuickOpen({ sessionId, onClose }: { sessionId: string } & DialogProps) {
  const { t } = useTranslation()
  const workbench = useWorkbench()
  const { active: keybindings } = useWorkspaceKeybindings()
  const [search, setSearch] = useState('')
  // People paste lines of a stack trace.
  const { name: wanted, line } = readFileMention(search.trim())
  const query = useDeferredValue(wanted)
  const found = useFoundFiles({ sessionId }, query, maxFound)
  const { paths: open } = openFilesOf(sessionId).getState()
  const likely = query ? found : found && [...new Set([...open.toReversed(), ...found])]
  // Drops paths of the last answer that no longer match, so that a quick Enter does not open one of them.
  const paths = likely?.filter((path) => matchesPath(path, wanted)).slice(0, maxFound)
  return (
    <PaletteDialog
      title={t('files.goTo')}
      placeholder={t('files.goToPlaceholder')}
      empty={paths ? undefined : ''}
      search={search}
      onSearch={setSearch}
      groups={
        paths?.length
          ? [
              {
                commands: paths.map((path) => {
                  const { name, folder } = splitPath(path)
                  return {
                    id: path,
                    label: name,
                    icon: FileText,
                    detail: folder,
                    run() {
                      openWorkspaceFile(workbench, sessionId, path, line)
                      focusFile(sessionId, path)
                    },
                  }
                }),
              },
            ]
          : []
      }
      onClose={onClose}
      onKeyDown={(event) => {
        // The keys that have opened it close it again.
        if (shortcutFromKeyboardEvent(event.nativeEvent) !== keybindings.goToFile) return
        event.preventDefault()
        onClose()
      }}
    />
  )
}
