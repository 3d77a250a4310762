/*
 * Lets a person rename a session, starting from its present title.
 */
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import type { Workbench } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'
import { sessionActions } from './index.ts'

/** Asks for another name, in a dialog. */
export async function renameSession({ ask }: Workbench, { id, title }: SessionSummary): Promise<void> {
  const name = await ask({
    title: i18n.t('command.renameSession'),
    initialValue: title,
    confirmLabel: i18n.t('common.save'),
  })
  // An empty or unchanged answer ends here, without a call to the main process.
  if (name && name !== title) await sessionActions.rename(id, name)
}
