/*
 * Tells the person about sessions that wait for approval out of sight, on the button that brings
 * back the sidebar and in the window's title. Both take their number from useWaitingElsewhere, so
 * they agree.
 */
import { useContext, useEffect } from 'react'
import { useSessions } from '../components/sessions/index.ts'
import { CircumstancesContext } from '../contributions/index.ts'
import { useTranslation } from '../i18n/index.ts'
import { CommandIconButton } from '../contributions/CommandControls.tsx'
import { uiStatus } from '../components/sessions/sidebarStatus.ts'
import { StatusBullet } from '../components/sessions/StatusBullet.tsx'
import { sidebarToggleId } from './useToggleFocus.ts'

/** The way to the sidebar while it is hidden, marked when a session waits there, and to a new session. */
export function WayBack() {
  const { t } = useTranslation()
  // In focus mode the button runs the command for that mode instead of the sidebar's, under the
  // same id.
  const { isFocusMode } = useContext(CircumstancesContext)
  const count = useWaitingElsewhere()
  return (
    <>
      <div className="relative flex">
        <CommandIconButton
          command={isFocusMode ? 'focusMode' : 'sidebar'}
          id={sidebarToggleId}
          note={count > 0 && t('workspace.sessionsWaiting', { count })}
        />
        {count > 0 && (
          <span aria-hidden className="pointer-events-none absolute top-1/2 left-1/2 -mt-3.5 ml-1">
            <StatusBullet status="waiting_approval" />
          </span>
        )}
      </div>
      <CommandIconButton command="newSession" />
    </>
  )
}

/** Names the open session, after the number of others that wait for the person. */
export function WindowTitle() {
  const { session } = useContext(CircumstancesContext)
  const count = useWaitingElsewhere()
  useEffect(() => {
    const title = session ? `${session.title} – LoomDesk` : 'LoomDesk'
    document.title = count > 0 ? `(${count}) ${title}` : title
  }, [session, count])
  // Draws nothing; it is mounted for the effect on the document's title.
  return null
}

function useWaitingElsewhere(): number {
  const { session } = useContext(CircumstancesContext)
  // The open session is left out, since the person already sees it. With none open, the id
  // compared is undefined and every unarchived session that waits is counted.
  return useSessions().filter(
    (other) => other.id !== session?.id && !other.archived && uiStatus(other) === 'waiting_approval',
  ).length
}
