import { useCallback } from 'react'
import { useWorkbench } from '../../contributions/index.ts'
import { ChatView, type ComposerHost } from '../chat/index.ts'
import { InputBox } from '../composer/index.ts'

/** The conversation of a session over its composer. */
export function SessionPage({ sessionId }: { sessionId: string }) {
  const { openNewSession, openView } = useWorkbench()
  const drawComposer = useCallback(
    (host: ComposerHost) => (
      <InputBox {...host} onClear={openNewSession} onOpenSettings={(section) => openView('settings', { section })} />
    ),
    [openNewSession, openView],
  )
  const openProviders = useCallback(() => openView('settings', { section: 'providers' }), [openView])
  return (
    <ChatView
      sessionId={sessionId}
      composer={drawComposer}
      onOpenProviders={openProviders}
      onNewSession={openNewSession}
    />
  )
}
