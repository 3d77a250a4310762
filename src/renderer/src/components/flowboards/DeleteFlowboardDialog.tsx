/*
 * Asks before a board is deleted, and tells how many versions of it exist or, for a board with a
 * `copy`, shows the message about damage instead. On confirmation it removes the board through the
 * project's list, and a failure is reported as a message.
 */
import { type DialogProps, useWorkbench } from '../../contributions/index.ts'
import { useEffect, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { tellFailure } from '../../store/index.ts'
import { ConfirmModal } from '../ui/index.ts'
import { flowboardsOf, type ListedFlowboard } from './projectFlowboards.ts'

interface DeleteFlowboardDialogProps extends DialogProps {
  projectId: string
  flowboard: ListedFlowboard
}

export function DeleteFlowboardDialog({ projectId, flowboard, onClose }: DeleteFlowboardDialogProps) {
  const { t } = useTranslation()
  const { now, openProjectItem } = useWorkbench()
  const { id, title, copy } = flowboard
  const [versions, setVersions] = useState(0)
  useEffect(() => {
    // A failed request leaves the count at zero, which only drops the sentence about versions.
    // Deleting doesn't depend on it.
    invoke('project:flowboardRevisions', { projectId, flowboardId: id }).then(
      (revisions) => setVersions(revisions.length),
      () => {},
    )
  }, [projectId, id])
  const remove = async () => {
    await flowboardsOf(projectId).remove(id)
    // Asked after the wait, so somebody who has opened something else meanwhile stays there. If
    // the removal fails, this line isn't reached and the board stays open.
    if (now().projectItem?.id === id) openProjectItem({ kind: 'project', projectId, id: projectId })
  }
  return (
    <ConfirmModal
      open
      destructive
      onOpenChange={onClose}
      title={t('flowboard.deleteTitle', { title })}
      description={
        copy === undefined
          ? `${t('flowboard.deleteDescription')} ${versions > 0 ? t('flowboard.versionCount', { count: versions }) : ''}`
          : t('flowboardFailure.damaged', { path: copy })
      }
      confirmLabel={t('flowboard.deleteBoard')}
      cancelLabel={t('common.cancel')}
      onConfirm={() => void tellFailure(remove(), t('project.notDeleted'))}
    />
  )
}
