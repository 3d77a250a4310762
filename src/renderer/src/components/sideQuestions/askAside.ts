import { formatError } from '@loomdesk/engine-shared/browser'
import type { Workbench } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { pushToast, tellFailure } from '../../store/index.ts'
import { SideQuestionDialog } from './SideQuestionDialog.tsx'

/** How many of the latest messages go with a question. */
const CONTEXT_MESSAGES = 20

/** Asks something beside the conversation, which goes on meanwhile. Without a question, the person writes one first. */
export async function askAside({ openDialog }: Workbench, parentSessionId: string, question = ''): Promise<void> {
  const ask = async (question: string) => {
    await invoke('sideQuestion:create', { parentSessionId, question, contextMessages: CONTEXT_MESSAGES })
    pushToast({ title: i18n.t('aside.created'), description: i18n.t('aside.createdHint') })
  }
  if (question !== '') {
    try {
      await ask(question)
      return
    } catch (error) {
      // The dialog keeps what was written.
      pushToast({ title: i18n.t('aside.askFailed'), description: formatError(error) })
    }
  }
  openDialog(SideQuestionDialog, {
    draftKey: `aside ${parentSessionId} ${question}`,
    title: i18n.t('aside.prompt'),
    description: i18n.t('aside.promptHint'),
    initialText: question,
    confirmLabel: i18n.t('aside.ask'),
    onConfirm: ask,
  })
}

/** Lets the person hand the answer to the conversation beside which the question was asked. */
export async function answerAside(workbench: Workbench, childSessionId: string): Promise<void> {
  await tellFailure(openAnswer(workbench, childSessionId), i18n.t('aside.answerFailed'))
}

async function openAnswer({ openDialog, openSession }: Workbench, childSessionId: string): Promise<void> {
  const aside = await invoke('sideQuestion:read', { childSessionId })
  if (!aside) {
    pushToast({ title: i18n.t('aside.notAside') })
    return
  }
  openDialog(SideQuestionDialog, {
    draftKey: `answer ${childSessionId}`,
    title: i18n.t('aside.answerPrompt'),
    description: aside.question,
    initialText: aside.reply,
    confirmLabel: i18n.t('aside.answer'),
    async onConfirm(answer: string) {
      await invoke('sideQuestion:complete', { childSessionId, status: 'completed', answer })
      openSession(aside.parentSessionId)
    },
  })
}
