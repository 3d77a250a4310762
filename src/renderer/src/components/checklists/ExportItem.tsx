/*
 * Offers the export of a checklist as a menu item. The first try goes out with `replaces` false;
 * when the answer says that the path is taken, a dialog asks, and its yes starts the same path
 * again with `replaces` true. A finished export ends in a toast whose action opens the document.
 */
import type { ChecklistDetail } from '@loomdesk/ipc/areas/checklist'
import { FileOutput } from 'lucide-react'
import { type DialogProps, useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { pushToast, tellFailure } from '../../store/index.ts'
import { openDocument } from '../documents/openDocuments.ts'
import { ConfirmModal, DropdownMenuItem } from '../ui/index.ts'
import { exportChecklist } from './exportChecklist.ts'

/** Saves a checklist as a document, after a question when there is one already. */
export function ExportItem({ shown }: { shown: ChecklistDetail }) {
  const { t } = useTranslation()
  const workbench = useWorkbench()
  const save = async (replaces: boolean) => {
    const { path, isTaken } = await exportChecklist(shown, { replaces })
    if (isTaken) {
      // `start` is declared further down, which works because this callback runs only after the
      // whole component body has run. Going through `start` gives the second try the same failure
      // message.
      workbench.openDialog(ReplaceDocumentDialog, { path, onReplace: () => start(true) })
      return
    }
    const place = { library: { projectId: shown.projectId }, path }
    pushToast({
      title: t('checklists.exported', { path }),
      action: { label: t('checklists.openExported'), run: () => openDocument(workbench, place) },
    })
  }
  const start = (replaces: boolean) => void tellFailure(save(replaces), t('checklists.notExported'))
  return (
    <DropdownMenuItem icon={FileOutput} onSelect={() => start(false)}>
      {t('checklists.export')}
    </DropdownMenuItem>
  )
}

function ReplaceDocumentDialog({ path, onReplace, onClose }: { path: string; onReplace(): void } & DialogProps) {
  const { t } = useTranslation()
  return (
    <ConfirmModal
      open
      destructive
      onOpenChange={onClose}
      title={t('checklists.replaceTitle')}
      description={path}
      confirmLabel={t('checklists.replace')}
      cancelLabel={t('common.cancel')}
      onConfirm={onReplace}
    />
  )
}
