/*
 * Joins the chat view of a session with the input box and connects both to the workbench. ChatView
 * takes the composer as a function of a host, whose props are spread into InputBox before the
 * handlers for commands and settings are added.
 */
import { useCallback } from 'react'
import { useWorkbench } from '../../contributions/index.ts'
import { ChatView, type ComposerHost } from '../chat/index.ts'
import { InputBox } from '../composer/index.ts'
import { MentionedFilesContext, openMentionedFile } from '../files/index.ts'
import { setGoal } from '../plans/index.ts'
import { answerAside, askAside } from '../sideQuestions/index.ts'
import { useSession } from './AppStoreProvider.tsx'

/** The conversation of a session over its composer. */
export function SessionPage({ sessionId }: { sessionId: string }) {
  const workbench = useWorkbench()
  const { openNewSession, openView } = workbench
  // Memoized so that ChatView gets the same function until the workbench or one of its two actions
  // changes. The session comes from `host`, which is why `sessionId` is no dependency.
  const drawComposer = useCallback(
    (host: ComposerHost) => (
      <InputBox
        {...host}
        onClear={openNewSession}
        onOpenSettings={(section) => openView('settings', { section })}
        onAside={(command, question) => {
          // Each command other than '/aside' counts as an answer, and its question text is not
          // passed on.
          if (command === '/aside') void askAside(workbench, host.sessionId, question)
          else void answerAside(workbench, host.sessionId)
        }}
        onGoal={(objective) => void setGoal(workbench, { id: host.sessionId, title: '' }, objective)}
      />
    ),
    [openNewSession, openView, workbench],
  )
  // Undefined when the session is not found; the provider settings then open without an item.
  const providerId = useSession(sessionId)?.providerId
  const openProvider = useCallback(
    () => openView('settings', { section: 'providers', item: providerId }),
    [openView, providerId],
  )
  const openFile = useCallback(
    (mention: string) => void openMentionedFile(workbench, sessionId, mention),
    [workbench, sessionId],
  )
  return (
    <MentionedFilesContext value={sessionId}>
      <ChatView
        sessionId={sessionId}
        onOpenFile={openFile}
        composer={drawComposer}
        onOpenProvider={openProvider}
        onNewSession={openNewSession}
      />
    </MentionedFilesContext>
  )
}
