import { formatError } from '@loomdesk/engine-shared/browser'
import { i18n } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { expectProjectResult } from '../projects/index.ts'
import { pushToast } from '../../store/index.ts'

/** Adds a reply to what people and agents have to say on the project's document. */
export async function appendToProject(projectId: string, text: string): Promise<void> {
  try {
    await expectProjectResult(invoke('project:contribute', { projectId, text }))
    pushToast({ title: i18n.t('chat.appendedToProject') })
  } catch (error) {
    pushToast({ title: i18n.t('chat.appendToProjectFailed'), description: formatError(error) })
  }
}
