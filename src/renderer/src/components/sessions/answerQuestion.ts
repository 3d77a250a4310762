import { formatError } from '@loomdesk/engine-shared/browser'
import { i18n } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { wasAnswered } from '../ui/wasAnswered.ts'
import { runOf } from './useLiveRun.ts'
import { returnToDraft, type Prompt } from './sessionDrafts.ts'

/** Gives the agent, as its answer, what has just left the draft. An answer that does not arrive goes back there. */
export async function answerQuestion(sessionId: string, questionId: string, prompt: Prompt): Promise<void> {
  try {
    await invoke('question:resolve', { questionId, answer: prompt.text.trim(), sessionId })
  } catch (error) {
    const isClosed = wasAnswered(error)
    returnToDraft(sessionId, prompt, isClosed ? i18n.t('composer.answerTooLate') : formatError(error))
    if (!isClosed) return
  }
  runOf(sessionId).answered(questionId)
}
