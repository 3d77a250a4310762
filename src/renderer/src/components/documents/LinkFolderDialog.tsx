/*
 * Lets somebody pick a folder in FolderBrowser and links it to a project, read-only unless the
 * checkbox has been cleared before.
 */
import { useState } from 'react'
import type { DialogProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { FolderBrowser } from '../folders/FolderBrowser.tsx'
import { Checkbox } from '../ui/index.ts'

/** Adds a folder elsewhere on the computer to the documents of a project. */
export function LinkFolderDialog({ projectId, onClose }: { projectId: string } & DialogProps) {
  const { t } = useTranslation()
  const [readOnly, setReadOnly] = useState(true)
  return (
    <FolderBrowser
      open
      onOpenChange={onClose}
      title={t('documents.linkFolder')}
      onSelect={async (path) => {
        // The checkbox is read at the moment of choosing. A failed call rejects the promise that
        // FolderBrowser gets from onSelect.
        await invoke('documents:linkFolder', { projectId, path, readOnly })
      }}
    >
      <div className="mt-2">
        <Checkbox checked={readOnly} onCheckedChange={setReadOnly}>
          {t('documents.linkReadOnly')}
        </Checkbox>
      </div>
    </FolderBrowser>
  )
}
