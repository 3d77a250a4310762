import { formatError } from '@loomdesk/engine-shared/browser'
import { memo, useEffect, useEffectEvent, useRef, useState } from 'react'
import { contributed, Part } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { useStore } from '../../store/index.ts'
import { isAgentWaiting, isWaitingHumanInteraction, runOf, useLiveRun, useSession } from '../sessions/index.ts'
import { useHasTerminals } from '../terminal/index.ts'
import { cn } from '../ui/index.ts'
import { BringBackFailure } from '../worktrees/index.ts'
import { answerQuestion } from '../sessions/answerQuestion.ts'
import { focusComposer } from '../sessions/focusComposer.ts'
import { resumeSending, sendMessage } from '../sessions/outbox.ts'
import { draftOf } from '../sessions/sessionDrafts.ts'
import { stopTurn } from '../sessions/stopTurn.ts'
import { useSessionTurnSettings } from '../sessions/turnSettings.ts'
import { Composer } from './Composer.tsx'

export interface InputBoxProps {
  sessionId: string
  /** A message leaves. */
  onSend?(): void
  /** Opens the new-session screen for the folder. */
  onClear(folder?: string): void
}

/** The composer of a session. With properties that stay the same it renders for itself, however often its host does. */
export const InputBox = memo(function InputBox(props: InputBoxProps) {
  // Each session has errors, menus and a place in its history of its own.
  return <SessionComposer key={props.sessionId} {...props} />
})

function SessionComposer({ sessionId, onSend, onClear }: InputBoxProps) {
  const { t } = useTranslation()
  const session = useSession(sessionId)
  const settings = useSessionTurnSettings(sessionId)
  const isBusy = useLiveRun(sessionId, ({ busy }) => busy)
  const hasTerminals = useHasTerminals(sessionId)
  const isCompacting = useLiveRun(sessionId, ({ compacting }) => compacting)
  const isWaiting = useLiveRun(sessionId, isAgentWaiting)
  const isAnswerWanted = useLiveRun(sessionId, isWaitingHumanInteraction)
  const questions = useLiveRun(sessionId, (run) => run.questions)
  const hasFiles = useStore(draftOf(sessionId), ({ images, attachments, files }) =>
    [images, attachments, files].some(({ length }) => length > 0),
  )
  const open = questions.find(({ allowFreeText }) => allowFreeText)
  // An answer is a text.
  const question = hasFiles ? undefined : open
  const [isStopping, setStopping] = useState(false)
  const [commandError, setCommandError] = useState<string | null>(null)
  const recipient = { id: sessionId, title: session?.title ?? '' }

  const resume = useEffectEvent(() => resumeSending(recipient))
  useEffect(() => {
    // The focus stays in the list while the person walks through it by keyboard.
    if (!document.querySelector('nav :focus-visible')) focusComposer(sessionId)
    resume()
  }, [sessionId])

  const wasStoppedHere = useRef(false)
  const stop = async () => {
    wasStoppedHere.current = true
    setStopping(true)
    setCommandError(null)
    try {
      await stopTurn(sessionId)
    } catch (failure) {
      setCommandError(formatError(failure))
    }
    setStopping(false)
  }

  const compact = async () => {
    wasStoppedHere.current = false
    setCommandError(null)
    try {
      const { compacted } = await invoke('session:compact', { sessionId })
      const { compactionFailure } = runOf(sessionId).getState()
      // The conversation itself shows a failure.
      if (!compacted && !compactionFailure) setCommandError(t('composer.nothingToCompact'))
    } catch (failure) {
      // A compaction that the person has stopped is no error.
      if (!wasStoppedHere.current) setCommandError(formatError(failure))
    }
  }

  const links = contributed()
    .flatMap(({ composerLinks }) => composerLinks ?? [])
    .toSorted((a, b) => (a.order ?? 0) - (b.order ?? 0))

  const choosePlaceholder = () => {
    if (question) return t('question.freeText')
    if (isWaiting) return t('composer.placeholderWaiting')
    return t(isBusy ? 'composer.placeholderBusy' : 'composer.placeholder')
  }
  const notice = open
    ? t(question ? 'composer.answers' : 'composer.answerWithoutImages', { question: open.question })
    : questions.length > 0 && t('composer.answerFirst')

  return (
    <>
      <Composer
        draftId={sessionId}
        workspace={{ sessionId }}
        placeholder={choosePlaceholder()}
        notice={notice || undefined}
        settings={settings}
        onSubmit={(prompt, delivery) => {
          setCommandError(null)
          onSend?.()
          // A message that is to wait for the end of the turn is not meant as an answer.
          if (question && delivery !== 'queue') void answerQuestion(sessionId, question.questionId, prompt)
          else void sendMessage(recipient, { ...prompt, delivery })
        }}
        onStop={isBusy || isCompacting ? () => void stop() : undefined}
        hasTerminals={hasTerminals}
        isStopping={isStopping}
        makesRoom={isAnswerWanted}
        onClear={() => onClear(session?.projectPath)}
        onCompact={() => void compact()}
        error={commandError}
      />
      <div className={cn('@container text-muted', isAnswerWanted && 'low:hidden')}>
        <div className="flex items-center gap-1 pt-1 empty:hidden">
          {links.map(({ Link }, index) => (
            // oxlint-disable-next-line react/no-array-index-key -- the same links as long as the page lives
            <Part key={index}>
              <Link sessionId={sessionId} />
            </Part>
          ))}
        </div>
        <BringBackFailure sessionId={sessionId} />
      </div>
    </>
  )
}
