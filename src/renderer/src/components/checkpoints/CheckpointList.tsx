/*
 * Lists the checkpoints of a session and lets the person undo or restore to one of them, or settle
 * a rewind that is still pending. A click on a checkpoint first fetches a preview, which becomes
 * the question that the dialog shows, and only the answer to it changes anything. Resuming a
 * pending rewind needs no question. Requests run through one shared attempt, which gives the busy
 * state and the error, and the list is read again after each of them.
 */
import type { CheckpointSummary, RewindReport } from '@loomdesk/ipc/areas/checkpoint'
import { useState } from 'react'
import { formatTime } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke, onEvent } from '../../ipc/index.ts'
import { pushToast, SharedReading, useStore } from '../../store/index.ts'
import { describeOpening } from '../sessions/describeOpening.ts'
import { isRunning, useSessionJobs } from '../jobs/index.ts'
import { useSessionPlan } from '../plans/useSessionPlan.ts'
import { useSession } from '../sessions/index.ts'
import { returnToComposer } from '../sessions/sentPrompt.ts'
import { Button, ConfirmModal, InlineError, useAttempt } from '../ui/index.ts'

/** How many files a question names. */
const NAMED_FILES = 100
const NAMED_IN_SENTENCE = 5

/** What the person is asked before something happens. */
type Question = { kind: 'undo' | 'restore'; checkpoint: CheckpointSummary; report: RewindReport } | { kind: 'discard' }

interface CheckpointListProps {
  sessionId: string
  /** The person sees in the conversation what has come of it. */
  onDone(): void
}

/** The states to which a session can go back, the newest first. */
export function CheckpointList({ sessionId, onDone }: CheckpointListProps) {
  const { t } = useTranslation()
  // The initializer keeps one reading across renders, so that a render does not start another one.
  const [reading] = useState(
    () => new SharedReading({ read: () => read(sessionId), follow: (onChange) => follow(sessionId, onChange) }),
  )
  const { value, error } = useStore(reading)
  const [question, setQuestion] = useState<Question>()
  const { isBusy, error: failure, attempt } = useAttempt()
  // Before the first value there is nothing to show but an error, with a retry. Once there is a
  // value, the list stays and a later reading error is not shown.
  if (!value) return error !== null && <InlineError onRetry={reading.reload}>{error}</InlineError>
  const { checkpoints, pending } = value

  // The list is read again after a failure too, since the work may have got partway. The failure
  // itself still reaches attempt, because finally passes it on.
  const run = (work: () => Promise<unknown>) => attempt(() => work().finally(reading.reload))
  const ask = (kind: 'undo' | 'restore', checkpoint: CheckpointSummary) =>
    run(async () => {
      const { runCount: checkpointRunCount } = checkpoint
      const report = await invoke('rewind:preview', { sessionId, checkpointRunCount })
      // Blocked reasons stop only an undo. The error ends up above the list, and no question
      // opens. A restore goes on to its question with the same report.
      if (kind === 'undo' && report.blockedReasons.length > 0) throw new Error(t('checkpoints.blocked'))
      setQuestion({ kind, checkpoint, report })
    })
  // The toast and onDone come only after the work has succeeded, as a throw skips both.
  const goBack = (work: () => Promise<unknown>, title: string) =>
    run(async () => {
      await work()
      pushToast({ title })
      onDone()
    })
  /** Whoever takes a message back often wants to say it better. */
  const undo = (work: () => Promise<RewindReport | null>) =>
    goBack(async () => {
      // The messages must be read before the work, because afterwards the removed ones are gone
      // from the session. With 10 messages of which 4 are removed, index 6 is the first one
      // removed, and that goes back to the composer. If the work reports no count, the index lies
      // past the end and undefined is passed on.
      const { messages } = await invoke('session:snapshot', { sessionId })
      const { messagesRemoved = 0 } = (await work()) ?? {}
      await returnToComposer(sessionId, messages[messages.length - messagesRemoved])
    }, t('checkpoints.undone'))
  const answer = ({ kind, ...given }: Question) => {
    // Only a discard has no checkpoint. It skips goBack, so there is no toast and onDone is not
    // called.
    if (!('checkpoint' in given)) {
      return run(() => invoke('rewind:resolvePending', { sessionId, action: 'discard' }))
    }
    const input = { sessionId, checkpointRunCount: given.checkpoint.runCount }
    return kind === 'undo'
      ? undo(() => invoke('rewind:apply', input))
      : goBack(() => invoke('checkpoint:restore', input), t('checkpoints.restored'))
  }
  // Resuming ends like an undo, so the first removed message returns to the composer here, too.
  const resume = () => undo(() => invoke('rewind:resolvePending', { sessionId, action: 'resume' }))

  return (
    <>
      {failure !== undefined && <InlineError>{failure}</InlineError>}
      {pending.pending && (
        <div className="flex flex-wrap items-center gap-2">
          <p className="min-w-60 flex-1 text-pretty">{t('checkpoints.pending')}</p>
          <Button variant="secondary" disabled={isBusy} onClick={() => setQuestion({ kind: 'discard' })}>
            {t('checkpoints.discard')}
          </Button>
          <Button disabled={isBusy} onClick={() => void resume()}>
            {t('checkpoints.resume')}
          </Button>
        </div>
      )}
      {checkpoints.length === 0 && <p className="text-pretty text-muted">{t('checkpoints.none')}</p>}
      {checkpoints.toReversed().map((checkpoint) => {
        const message = nameMessage(checkpoint)
        return (
          <div key={checkpoint.ref} className="flex flex-wrap items-center gap-2">
            <div className="min-w-60 flex-1">
              <p className="line-clamp-2 wrap-anywhere">{t('checkpoints.before', { message })}</p>
              <p className="text-secondary text-muted tabular-nums">{formatTime(checkpoint.createdAt)}</p>
            </div>
            <Button
              variant="secondary"
              aria-label={t('checkpoints.restoreOf', { message })}
              disabled={isBusy}
              onClick={() => void ask('restore', checkpoint)}
            >
              {t('checkpoints.restore')}
            </Button>
            <Button
              variant="secondary"
              aria-label={t('checkpoints.undoOf', { message })}
              disabled={isBusy}
              onClick={() => void ask('undo', checkpoint)}
            >
              {t('checkpoints.undo')}
            </Button>
          </div>
        )
      })}
      {question && (
        <QuestionDialog
          sessionId={sessionId}
          question={question}
          onAnswer={() => void answer(question)}
          onClose={() => setQuestion(undefined)}
        />
      )}
    </>
  )
}

interface QuestionDialogProps {
  sessionId: string
  question: Question
  onAnswer(): void
  onClose(): void
}

/** Says what goes before it goes. */
function QuestionDialog({ sessionId, question, onAnswer, onClose }: QuestionDialogProps) {
  const { t } = useTranslation()
  // These hooks stand before the early return for a discard, since React needs the same hooks in
  // the same order on every render.
  const { plan } = useSessionPlan(sessionId)
  const session = useSession(sessionId)
  const jobs = useSessionJobs(sessionId).filter(isRunning)
  const dialog = { open: true, onOpenChange: onClose, onConfirm: onAnswer, cancelLabel: t('common.cancel') }
  if (question.kind === 'discard') {
    const description = t('checkpoints.discardHint')
    const confirmLabel = t('checkpoints.discard')
    return <ConfirmModal {...dialog} title={t('checkpoints.discardTitle')} {...{ description, confirmLabel }} />
  }
  const { kind, checkpoint, report } = question
  const { filesRestored, filesKept = [], filesShared = [], filesTooLarge = [], ignoredFiles } = report
  // A restore lists the kept files along with the restored ones, while an undo only counts them in
  // a sentence and lists restored ignored files instead. With b restored and a kept, a restore
  // lists a and b, an undo only b.
  const others = kind === 'undo' ? (ignoredFiles?.restored ?? []) : filesKept
  const files = [...filesRestored, ...others].toSorted()
  // Kept files are passed as the person's own in both cases, but a mark shows only on paths that
  // are in the list.
  const list = <FileNames files={files} own={[...filesShared, ...filesKept]} />
  const nameSome = (names: readonly string[]) => {
    // Seven names give the first five and an entry that counts the other 2. Five or fewer are all
    // named, without such an entry.
    const rest = names.length - NAMED_IN_SENTENCE
    const more = rest > 0 ? [t('checkpoints.moreFiles', { count: rest })] : []
    return [...names.slice(0, NAMED_IN_SENTENCE), ...more].join(', ')
  }
  const tooLarge = filesTooLarge.length > 0 ? [t('checkpoints.tooLarge', { names: nameSome(filesTooLarge) })] : []
  if (kind === 'undo') {
    // Sentences without a cause are left out. The one on the plan needs at least one item that is
    // done, and its wording depends on whether the session has a planId.
    const sentences = [
      t('checkpoints.undoMessages', { message: nameMessage(checkpoint) }),
      files.length > 0 ? t('checkpoints.undoFiles', { count: files.length }) : t('checkpoints.undoNoFiles'),
      ...(filesKept.length > 0 ? [t('checkpoints.undoKept', { count: filesKept.length })] : []),
      ...(ignoredFiles?.kept.length ? [t('checkpoints.undoIgnoredKept', { names: nameSome(ignoredFiles.kept) })] : []),
      ...tooLarge,
      t('checkpoints.undoIgnored'),
      ...(plan?.items.some(({ status }) => status === 'done')
        ? [t(session?.planId === undefined ? 'checkpoints.undoPlan' : 'checkpoints.undoSharedPlan')]
        : []),
      ...(jobs.length > 0 ? [t('jobs.goOnAfterUndo', { names: jobs.map(({ name }) => name).join(', ') })] : []),
    ]
    return (
      <ConfirmModal
        {...dialog}
        destructive
        title={t('checkpoints.undoTitle')}
        description={sentences.join(' ')}
        confirmLabel={t('checkpoints.undoConfirm')}
      >
        {list}
      </ConfirmModal>
    )
  }
  const time = formatTime(checkpoint.createdAt)
  // The hint with the time needs at least one listed file, and kept files count as listed here.
  const sentences = [
    files.length > 0 ? t('checkpoints.restoreHint', { time }) : t('checkpoints.unchanged'),
    ...tooLarge,
    t('checkpoints.restoreIgnored'),
  ]
  return (
    <ConfirmModal
      {...dialog}
      destructive
      title={t('checkpoints.restoreTitle')}
      description={sentences.join(' ')}
      confirmLabel={t('checkpoints.restoreConfirm')}
    >
      {list}
    </ConfirmModal>
  )
}

/** Says of which files the person loses changes of their own. */
function FileNames({ files, own }: Record<'files' | 'own', readonly string[]>) {
  const { t } = useTranslation()
  // With 130 files, 100 are listed and the last row counts the other 30. Up to 100 files this is
  // zero or less, and that row is left out.
  const others = files.length - NAMED_FILES
  if (files.length === 0) return null
  return (
    <ul className="max-h-60 overflow-y-auto font-mono text-secondary wrap-anywhere">
      {files.slice(0, NAMED_FILES).map((path) => (
        <li key={path}>
          {path}
          {own.includes(path) && <span className="font-sans text-warning"> · {t('checkpoints.own')}</span>}
        </li>
      ))}
      {others > 0 && <li className="font-sans text-muted">{t('checkpoints.moreFiles', { count: others })}</li>}
    </ul>
  )
}

/**
 * A label takes precedence over the text of the message, which is used only where there is no
 * label.
 */
function nameMessage({ nextMessage, label, labelValues }: CheckpointSummary): string {
  return label === undefined ? nextMessage : describeOpening(label, labelValues)
}

/**
 * Both answers are needed together: if either request fails, the whole reading fails, so the list
 * never shows without knowing of a pending rewind.
 */
async function read(sessionId: string) {
  const [checkpoints, pending] = await Promise.all([
    invoke('checkpoint:list', { sessionId }),
    invoke('rewind:pendingCheck', { sessionId }),
  ])
  return { checkpoints, pending }
}

/**
 * Turns and messages of this session are what prompts a new reading. The function returned is the
 * one from onEvent, for ending the subscription.
 */
function follow(followedId: string, onChange: () => void): () => void {
  return onEvent(({ kind, sessionId }) => {
    if (sessionId === followedId && (kind === 'session-turn' || kind === 'session-message')) onChange()
  })
}
