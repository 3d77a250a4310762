/*
 * Draws the menu items that concern a library as a whole: creating and describing documents, and
 * linking a folder or undoing that. Creating goes through the given actions, linking opens a
 * dialog, and unlinking is invoked directly. What is offered depends on whether the library is a
 * linked folder, whether that is read-only, and whether the client is a remote one.
 */
import type { DocumentLibrary, LinkedFolder } from '@loomdesk/ipc/areas/documents'
import { FilePlus, FolderPlus, FolderSymlink, Unlink } from 'lucide-react'
import { useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke, isRemoteClient } from '../../ipc/index.ts'
import { tellFailure } from '../../store/index.ts'
import { DropdownMenuItem } from '../ui/index.ts'
import { DescribeMenuItem } from './DescribeMenuItem.tsx'
import type { DocumentActions } from './documentActions.ts'
import { LinkFolderDialog } from './LinkFolderDialog.tsx'

interface LibraryMenuItemsProps {
  library: DocumentLibrary
  /**
   * Undefined counts as writable, so the items for new files and folders are shown then too. It
   * also decides between linking and unlinking, which are never offered together.
   */
  linked: LinkedFolder | undefined
  actions: DocumentActions
}

/** What can be done with all documents of a folder or a project. */
export function LibraryMenuItems({ library, linked, actions }: LibraryMenuItemsProps) {
  const { t } = useTranslation()
  const { openDialog } = useWorkbench()
  // Without this id neither linking nor unlinking is offered, because both calls need it.
  const { projectFilesId: projectId } = library
  return (
    <>
      {!linked?.readOnly && (
        <>
          <DropdownMenuItem asks icon={FilePlus} onSelect={() => void actions.create()}>
            {t('documents.newFile')}
          </DropdownMenuItem>
          <DropdownMenuItem asks icon={FolderPlus} onSelect={() => void actions.createFolder()}>
            {t('documents.newFolder')}
          </DropdownMenuItem>
          <DescribeMenuItem actions={actions} />
        </>
      )}
      {projectId !== undefined && !linked && !isRemoteClient && (
        <DropdownMenuItem asks icon={FolderSymlink} onSelect={() => openDialog(LinkFolderDialog, { projectId })}>
          {t('documents.linkFolder')}
        </DropdownMenuItem>
      )}
      {projectId !== undefined && linked && !isRemoteClient && (
        <DropdownMenuItem
          icon={Unlink}
          onSelect={() =>
            void tellFailure(
              invoke('documents:unlinkFolder', { projectId, linkedFolderId: linked.id }),
              t('documents.notUnlinked'),
            )
          }
        >
          {t('documents.unlinkFolder')}
        </DropdownMenuItem>
      )}
    </>
  )
}
