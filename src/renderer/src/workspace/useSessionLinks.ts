import { useEffect } from 'react'
import { linkedMessage } from '../components/chat/index.ts'
import type { Workbench } from '../contributions/index.ts'
import { invoke, isRemoteClient, onEvent } from '../ipc/index.ts'

/** Opens the session to which the person has followed a link from outside. It waits while there is no workspace. */
export function useSessionLinks({ openSession }: Workbench): void {
  useEffect(() => {
    if (isRemoteClient) return undefined
    const follow = async () => {
      const link = await invoke('system:takeSessionLink')
      if (!link) return
      const { sessionId, messageId } = link
      linkedMessage.set(messageId === undefined ? undefined : { sessionId, messageId })
      openSession(sessionId)
    }
    // Refused only while the application closes.
    const tryFollowing = () => void follow().catch(() => {})
    tryFollowing()
    return onEvent(({ kind }) => {
      if (kind === 'session-deep-link') tryFollowing()
    })
  }, [openSession])
}
