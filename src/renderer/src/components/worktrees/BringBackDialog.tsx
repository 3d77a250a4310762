/*
 * Previews what a session's copy would bring back to its base branch, and sends the request once
 * the person confirms. The preview follows the folder, and tells whether a commit message is
 * needed. A success ends the draft of the message and shows a toast, while a failure is kept in
 * the store of the session. Either way the state of the copy is read again and the dialog closes.
 */
import { formatError } from '@loomdesk/engine-shared/browser'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import type { ReturningWork } from '@loomdesk/ipc/areas/worktree'
import { useState } from 'react'
import type { DialogProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { pushToast, SharedReading, useDraft, useStore } from '../../store/index.ts'
import { useUnsavedFiles } from '../files/index.ts'
import { followFolder } from '../sessions/followFolder.ts'
import { useBackToComposer } from '../sessions/useBackToComposer.ts'
import { ChangeCounts } from '../ui/ChangeCounts.tsx'
import { CommitRows } from '../ui/CommitRows.tsx'
import { showHiddenCharacters } from '../ui/hiddenCharacters.ts'
import { Button, Field, InlineError, Modal, ScrollArea, Textarea, useAttempt } from '../ui/index.ts'
import { copyWorkOf, returnFailureOf } from './copyWork.ts'

/** So many are named. */
const NAMED_FILES = 100

interface BringBackDialogProps extends DialogProps {
  session: Pick<SessionSummary, 'baseBranch' | 'id' | 'title'>
}

/** Shows what the branch gets before it does, and asks for the message where something is not committed yet. */
export function BringBackDialog({ session, onClose }: BringBackDialogProps) {
  const { t } = useTranslation()
  const { id: sessionId, baseBranch: branch, title } = session
  // The state holds the reading, so that it is made once and each render uses the same one. It
  // keeps the sessionId of the first render, so another session needs a newly mounted dialog.
  const [reading] = useState(
    () =>
      new SharedReading({
        read: () => invoke('worktree:previewBringBack', { sessionId }),
        follow: (onChange) => followFolder(sessionId, onChange),
      }),
  )
  const { value: work, error } = useStore(reading)
  // Read before the dialog opens: whether there is a field decides at once what gets the focus.
  const { value: known } = useStore(copyWorkOf(sessionId))
  // The preview decides as soon as it is there. Until then the known count of changes does: 3 show
  // the field, while 0 or an unknown count leaves it out.
  const isUncommitted = work?.isUncommitted ?? (known ? known.changes > 0 : false)
  const unsaved = useUnsavedFiles(sessionId)
  // The id in the key gives each session a draft of its own.
  const { value: message, write, end } = useDraft(`bring back ${sessionId}`, title)
  const { isBusy, attempt } = useAttempt()
  const { choosing, onCloseAutoFocus } = useBackToComposer(sessionId)
  // Without a preview nothing can be sent, so the person has had the chance to see what returns. A
  // message of blanks counts as none, but it matters only where something is uncommitted. The
  // button and the keyboard shortcut both go by this value.
  const canBringBack = work !== undefined && !isBusy && (!isUncommitted || message.trim() !== '')

  const bringBack = () =>
    attempt(async () => {
      const failure = returnFailureOf(sessionId)
      // Takes away the failure of an earlier attempt first, or it would still be shown after a
      // success.
      failure.set(undefined)
      try {
        // Spreading false adds nothing, so the request has no message at all when everything is
        // committed, even if the draft holds text.
        await invoke('worktree:bringBack', { sessionId, ...(isUncommitted && { message }) })
        // Comes after the awaited request, so a failed attempt does not end the draft and the
        // message can be used again.
        end()
        pushToast({ title: t('copy.broughtBack', { branch }) })
      } catch (reason) {
        // The failure is shown below the composer, where the person can ask the agent to solve it.
        failure.set(formatError(reason))
      }
      // Reached after a failure too, because the catch above does not throw again. The reload is
      // not awaited, so the dialog need not stay open for it.
      void copyWorkOf(sessionId).reload()
      // choosing returns a wrapped function, hence the second pair of parentheses. Cancel calls
      // onClose without the wrapper.
      choosing(onClose)()
    })
  return (
    <Modal
      open
      onOpenChange={onClose}
      onCloseAutoFocus={onCloseAutoFocus}
      dismissible={!isBusy}
      title={t('copy.bringBack', { branch })}
      description={work && t('copy.returning', { count: work.files.length, branch })}
      footer={
        <>
          <Button variant="secondary" disabled={isBusy} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button disabled={!canBringBack} onClick={() => void bringBack()}>
            {t('copy.bringBackShort')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        {isUncommitted && (
          <Field label={t('copy.message')}>
            <Textarea
              data-autofocus
              maxRows={6}
              value={message}
              onChange={({ target }) => write(target.value)}
              onKeyDown={(event) => {
                // Enter alone still begins a new line in the message; with Ctrl or Cmd it sends.
                if (event.key === 'Enter' && (event.ctrlKey || event.metaKey) && canBringBack) void bringBack()
              }}
            />
          </Field>
        )}
        {work && <Returning work={work} />}
        {unsaved.length > 0 && (
          <p className="text-pretty wrap-anywhere text-muted">{t('files.leftOut', { paths: unsaved.join(', ') })}</p>
        )}
        {error !== null && <InlineError onRetry={reading.reload}>{error}</InlineError>}
      </div>
    </Modal>
  )
}

/**
 * Leaves out each part whose list is empty, so a copy with nothing to return adds no content here.
 */
function Returning({ work: { files, commits, hooks } }: { work: ReturningWork }) {
  const { t } = useTranslation()
  // With 130 files, 100 are named and the last row tells of 30 more. With 100 or fewer this is
  // zero or negative, and that row is absent.
  const others = files.length - NAMED_FILES
  return (
    <>
      {files.length > 0 && (
        <ScrollArea aria-label={t('copy.files')} className="max-h-48">
          <ul>
            {files.slice(0, NAMED_FILES).map(({ path, kind, added, removed }) => (
              <li key={path} className="flex items-baseline justify-between gap-4">
                <span className="min-w-0 wrap-anywhere">
                  {showHiddenCharacters(path)}
                  {(kind === 'added' || kind === 'deleted') && (
                    <span className="text-muted"> · {t(`changes.kind.${kind}`)}</span>
                  )}
                </span>
                {added + removed > 0 && <ChangeCounts additions={added} deletions={removed} />}
              </li>
            ))}
            {others > 0 && <li className="text-muted">{t('copy.moreFiles', { count: others })}</li>}
          </ul>
        </ScrollArea>
      )}
      {commits.length > 0 && (
        <section>
          <h3 className="font-medium">{t('copy.commits', { count: commits.length })}</h3>
          <ScrollArea aria-label={t('changes.commits')} className="flex max-h-32 flex-col gap-1">
            <CommitRows commits={commits} />
          </ScrollArea>
        </section>
      )}
      {hooks.length > 0 && (
        <p className="text-pretty wrap-anywhere text-muted">
          {t('changes.hooks', { count: hooks.length, names: hooks.join(', ') })}
        </p>
      )}
    </>
  )
}
