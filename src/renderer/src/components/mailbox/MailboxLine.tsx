/*
 * Shows the first waiting message of a session above its composer and lets people take it over or
 * dismiss it. The list comes from a reading kept per session, which is refreshed when an event
 * says that this session's mailbox has changed. Both buttons mark the message as read, and neither
 * removes it here: the line moves on to the next message once a new reading no longer has this one
 * first.
 */
import type { SessionMessage } from '@loomdesk/ipc/areas/mailbox'
import type { ComposerPlace } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke, onEvent } from '../../ipc/index.ts'
import { SharedReading, storePerKey, tellFailure, useStore } from '../../store/index.ts'
import { useSession } from '../sessions/index.ts'
import { moveToSessionComposer } from '../sessions/sessionDrafts.ts'
import { Button, NoticeLine } from '../ui/index.ts'

/** Shows what other sessions have sent, one after the other. */
export function MailboxLine({ sessionId }: ComposerPlace) {
  return sessionId !== undefined && <FirstMessage sessionId={sessionId} />
}

const mailboxOf = storePerKey(
  (sessionId) =>
    new SharedReading<readonly SessionMessage[]>({
      read: () => invoke('session:mailbox', { sessionId }),
      follow: (onChange) =>
        onEvent((event) => {
          // Events for other sessions are ignored, so a message elsewhere does not cause a read
          // here.
          if (event.kind === 'mailbox-changed' && event.sessionId === sessionId) onChange()
        }),
    }),
)

function FirstMessage({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const { value: [message] = [] } = useStore(mailboxOf(sessionId))
  // This hook has to run before the early return below, because React needs the same hooks in the
  // same order on every render.
  const source = useSession(message?.sourceSessionId ?? '')
  if (!message) return null
  const { id: messageId, text } = message
  const finish = () => tellFailure(invoke('session:markMessageRead', { sessionId, messageId }), t('mailbox.notMarked'))
  const use = () => {
    // The text is moved before the message is marked. If marking fails, the text is already in the
    // composer, the message stays in the line and a notice says so.
    moveToSessionComposer(sessionId, text)
    void finish()
  }
  return (
    <NoticeLine
      action={
        <span className="flex gap-2">
          <Button size="sm" variant="secondary" onClick={use}>
            {t('mailbox.use')}
          </Button>
          <Button size="sm" variant="ghost" onClick={() => void finish()}>
            {t('mailbox.done')}
          </Button>
        </span>
      }
    >
      <span title={text} className="line-clamp-3 whitespace-normal">
        {source ? t('mailbox.from', { title: source.title, text }) : t('mailbox.fromGone', { text })}
      </span>
    </NoticeLine>
  )
}
