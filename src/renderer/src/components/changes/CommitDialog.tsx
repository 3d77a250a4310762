/*
 * Takes a commit message and sends it off with the session's id. Status and hooks come from
 * stores, the message from a draft, and useAttempt carries the busy state and the failure. Success
 * ends the draft and closes the dialog; after a failure both remain, so the person can try again.
 */
import type { DialogProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { pushToast, useDraft, useStore } from '../../store/index.ts'
import { useUnsavedFiles } from '../files/index.ts'
import { useBackToComposer } from '../sessions/useBackToComposer.ts'
import { Button, InlineError, Modal, Textarea, useAttempt } from '../ui/index.ts'
import { commitHooksOf, gitStatusOf } from './gitStatusOf.ts'

/** Asks for the message of a commit, and says where it goes. What a hook has to say stands below it. */
export function CommitDialog({ sessionId, onClose }: { sessionId: string } & DialogProps) {
  const { t } = useTranslation()
  const { value: status, error: unreadable } = useStore(gitStatusOf(sessionId))
  const { value: hooks = [] } = useStore(commitHooksOf(sessionId))
  const unsaved = useUnsavedFiles(sessionId)
  // The session's id in the key keeps the messages of different sessions apart.
  const { value: message, write, end } = useDraft(`commit ${sessionId}`, '', { isKept: true })
  const { isBusy, error: failure, attempt } = useAttempt()
  const { choosing, onCloseAutoFocus } = useBackToComposer(sessionId)
  // The failure of an attempt goes before an unreadable status. A null status means that there is
  // no repository, while undefined gives no error.
  const error = failure ?? unreadable ?? (status === null ? t('changes.noRepository') : null)
  // Compared with false because a missing status must block the commit just as a clean folder
  // does.
  const canCommit = !isBusy && message.trim() !== '' && status?.clean === false

  const commit = async () => {
    // The keys in the text box call this directly, past the disabled button, so the condition is
    // checked again.
    if (!canCommit) return
    await attempt(async () => {
      // If this rejects, the steps below are skipped and the message isn't lost.
      await invoke('git:commit', { sessionId, message })
      pushToast({ title: t('changes.committed') })
      end()
      // The button that has opened this goes with the changes.
      choosing(onClose)()
    })
  }
  return (
    <Modal
      open
      onOpenChange={onClose}
      onCloseAutoFocus={onCloseAutoFocus}
      dismissible={!isBusy}
      title={t('changes.commitTitle')}
      description={
        status &&
        (status.clean
          ? t('changes.none')
          : t(status.branch === '' ? 'changes.commitDetached' : 'changes.commitTo', {
              count: status.changedFiles,
              branch: status.branch,
            }))
      }
      footer={
        <>
          <Button variant="secondary" disabled={isBusy} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button disabled={!canCommit} onClick={() => void commit()}>
            {t('changes.commit')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <Textarea
          data-autofocus
          aria-label={t('changes.message')}
          placeholder={t('changes.message')}
          maxRows={12}
          value={message}
          onChange={({ target }) => write(target.value)}
          onKeyDown={(event) => {
            // Enter alone stays a line break, as a message may have several lines.
            if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) void commit()
          }}
        />
        {hooks.length > 0 && (
          <p className="text-pretty wrap-anywhere text-muted">
            {t('changes.hooks', { count: hooks.length, names: hooks.join(', ') })}
          </p>
        )}
        {unsaved.length > 0 && (
          <p className="text-pretty wrap-anywhere text-muted">{t('files.leftOut', { paths: unsaved.join(', ') })}</p>
        )}
        {error !== null && <InlineError className="max-h-60 overflow-y-auto whitespace-pre-wrap">{error}</InlineError>}
      </div>
    </Modal>
  )
}
