import type { Workbench } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { tellFailure } from '../../store/index.ts'
import { recordPrompt } from '../sessions/promptHistory.ts'
import { returnToDraft } from '../sessions/sessionDrafts.ts'

/** What "/doverovoder" does: has agents look through what a session has changed, in a session of their own. */
export async function startReview({ openSession }: Workbench, sessionId: string, scope = ''): Promise<void> {
  const command = `/doverovoder ${scope}`.trim()
  const start = async () => {
    try {
      const review = await invoke('session:startDoverOvoder', { sessionId, scope })
      recordPrompt(sessionId, command)
      openSession(review.id)
    } catch (error) {
      if (scope !== '') returnToDraft(sessionId, { text: command, images: [] })
      throw error
    }
  }
  await tellFailure(start(), i18n.t('review.failed'))
}
