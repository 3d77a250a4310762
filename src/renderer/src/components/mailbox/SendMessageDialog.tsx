/*
 * Lets a person write a text in one session and send it to another. The choice of target is worked
 * out anew on each render from the current sessions, and the text lives in a draft that belongs to
 * the sending session. Sending goes through one guarded attempt, which blocks the button while it
 * runs and supplies the error shown under the fields.
 */
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { useState } from 'react'
import type { DialogProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { pushToast, useDraft } from '../../store/index.ts'
import { isAutomationRun, useSessions } from '../sessions/index.ts'
import { Button, Field, InlineError, Modal, Select, Textarea, useAttempt } from '../ui/index.ts'

/** Sends a text to another session, where it waits for a person. */
export function SendMessageDialog({ session, onClose }: { session: SessionSummary } & DialogProps) {
  const { t } = useTranslation()
  // A session cannot send to itself, and archived sessions and automation runs are not offered.
  const targets = useSessions().filter((other) => other.id !== session.id && !other.archived && !isAutomationRun(other))
  const [chosen, setChosen] = useState<string>()
  // Falls back to the first target when nothing has been chosen or the chosen session has left the
  // list. It is undefined when there are no targets, which keeps the button disabled.
  const target = targets.find(({ id }) => id === chosen) ?? targets[0]
  const { value: text, write, end } = useDraft(`message ${session.id}`, '', { isKept: true })
  const { isBusy, error, attempt } = useAttempt()
  const canSend = target !== undefined && text.trim() !== '' && !isBusy
  // The order matters: when the call fails, the steps after it are skipped, so the dialog stays
  // open and the draft is kept for another try. The draft ends only after the message has been
  // accepted.
  const send = () =>
    attempt(async () => {
      if (!target) return
      await invoke('session:sendMessage', {
        sourceSessionId: session.id,
        targetSessionId: target.id,
        text: text.trim(),
      })
      pushToast({ title: t('mailbox.sent', { title: target.title }) })
      end()
      onClose()
    })
  return (
    <Modal
      open
      onOpenChange={onClose}
      title={t('mailbox.command')}
      description={t('mailbox.hint')}
      footer={
        <>
          <Button variant="secondary" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button disabled={!canSend} onClick={() => void send()}>
            {t('mailbox.send')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <Field label={t('mailbox.target')}>
          <Select
            className="w-full"
            value={target?.id}
            options={targets.map(({ id, title }) => ({ value: id, label: title }))}
            onChange={(event) => setChosen(event.target.value)}
          />
        </Field>
        <Field label={t('mailbox.text')}>
          <Textarea data-autofocus maxRows={12} value={text} onChange={(event) => write(event.target.value)} />
        </Field>
      </div>
      {error !== undefined && <InlineError className="mt-2">{error}</InlineError>}
    </Modal>
  )
}
