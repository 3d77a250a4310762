/*
 * Edits a folder's display name, colour and two paths in local state, and stores them only on
 * submit. The paths go through the folders API, while name and colour go into the sidebar
 * arrangement under the folder's path. Saving runs one step after another and closes the dialog
 * last, so a failure leaves it open with what was typed. A remote client does not get the path
 * fields.
 */
import type { WorkspaceFolder } from '@loomdesk/ipc/areas/folder'
import { useState } from 'react'
import { useFolders } from '../../components/folders/index.ts'
import { Button, Field, Input, Modal } from '../../components/ui/index.ts'
import { tellFailure } from '../../store/index.ts'
import type { DialogProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { isRemoteClient } from '../../ipc/index.ts'
import { ColorSwatchPicker } from './ColorSwatchPicker.tsx'
import { useArrangement } from './useArrangement.ts'

/** How a folder looks in the sidebar, and where its documents and copies go. The folder on the disk keeps its name. */
export function FolderPropertiesDialog({ folder, onClose }: { folder: WorkspaceFolder } & DialogProps) {
  const { t } = useTranslation()
  const { folderProperties, setFolderProperties } = useArrangement()
  const properties = folderProperties[folder.path]
  // A name given earlier wins over the folder's own. The state is seeded once, so later changes to
  // the folder do not overwrite what is being typed.
  const [name, setName] = useState(properties?.name ?? folder.name)
  const [color, setColor] = useState(properties?.color)
  // A missing path becomes '' because the input needs a string; save turns it back into null.
  const [docsPath, setDocsPath] = useState(folder.docsPath ?? '')
  const [worktreesPath, setWorktreesPath] = useState(folder.worktreesPath ?? '')
  const folders = useFolders()

  // The steps are not undone together: if the second path fails, the first one is already stored,
  // while name and colour are not.
  const save = async () => {
    const newDocsPath = docsPath.trim() || null
    // Sends the path only if it changed. With 'docs' stored, typing 'docs ' trims to the same text
    // and nothing is sent; emptying the field sends null.
    if (newDocsPath !== (folder.docsPath ?? null)) await folders.setDocsPath(folder.path, newDocsPath)
    const newPath = worktreesPath.trim() || null
    if (newPath !== (folder.worktreesPath ?? null)) await folders.setWorktreesPath(folder.path, newPath)
    // A blank name falls back to the folder's own, so the sidebar is not left with an empty label.
    setFolderProperties(folder.path, { name: name.trim() || folder.name, color })
    onClose()
  }
  return (
    <Modal
      open
      onOpenChange={onClose}
      title={t('sidebar.folderProperties')}
      description={<span className="wrap-anywhere">{folder.path}</span>}
      footer={
        <>
          <Button variant="secondary" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button type="submit" form="folder-properties">
            {t('common.save')}
          </Button>
        </>
      }
    >
      <form
        id="folder-properties"
        className="flex flex-col gap-4"
        onSubmit={(event) => {
          // Keeps the browser from submitting the form and reloading the page while save is
          // running.
          event.preventDefault()
          void tellFailure(save(), t('sidebar.folderSaveFailed'))
        }}
      >
        <Field label={t('sidebar.folderName')}>
          <Input data-autofocus value={name} onChange={(event) => setName(event.target.value)} />
        </Field>
        <fieldset>
          <legend className="mb-1.5 font-medium">{t('sidebar.folderColor')}</legend>
          <ColorSwatchPicker value={color} onChange={setColor} />
        </fieldset>
        {!isRemoteClient && (
          <>
            <Field label={t('sidebar.folderDocuments')} hint={t('sidebar.folderDocumentsHint')}>
              <Input placeholder="docs" value={docsPath} onChange={(event) => setDocsPath(event.target.value)} />
            </Field>
            <Field label={t('sidebar.folderCopies')} hint={t('sidebar.folderCopiesHint')}>
              <Input value={worktreesPath} onChange={(event) => setWorktreesPath(event.target.value)} />
            </Field>
          </>
        )}
      </form>
    </Modal>
  )
}
