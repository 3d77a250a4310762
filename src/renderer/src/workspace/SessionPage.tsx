/*
 * Connects a session's conversation to the workbench: it watches the session while the page stands
 * and gives ChatView its composer and the ways to files, settings and a new session. The callbacks
 * are memoized, so they change only with the values they use.
 */
import { useCallback, useEffect } from 'react'
import { useWorkbench } from '../contributions/index.ts'
import { ChatView, type ComposerHost } from '../components/chat/index.ts'
import { InputBox } from '../components/composer/index.ts'
import { MentionedFilesContext } from '../components/ui/mentionedFiles.ts'
import { openMentionedFile } from '../components/files/index.ts'
import { useAppActions, useSession } from '../components/sessions/AppStoreProvider.tsx'

/** The conversation of a session over its composer. */
export function SessionPage({ sessionId }: { sessionId: string }) {
  const workbench = useWorkbench()
  const { openNewSession, openView } = workbench
  const { watch } = useAppActions()
  // What watch returns becomes the cleanup, which React runs before another session is watched and
  // when the page goes.
  useEffect(() => watch(sessionId), [watch, sessionId])
  const drawComposer = useCallback(
    (host: ComposerHost) => <InputBox {...host} onClear={openNewSession} />,
    [openNewSession],
  )
  // While the session is not found this is undefined, and the providers section is asked for
  // without an item.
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
