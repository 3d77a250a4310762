/*
 * Shows an agent's question with its notes and one button per option, and hands the chosen
 * option's text to `onResolve` together with the question's id. The call runs through `answer`,
 * whose `isSent` and `error` drive the disabled buttons and the message below them.
 */
import type { AgentQuestion } from '@loomdesk/ipc/areas/question'
import { useId } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { AskingAgent } from '../agents/AskingAgent.tsx'
import { Button, InlineError } from '../ui/index.ts'
import { answerButtons, useAnswer } from '../ui/useAnswer.ts'

interface QuestionCardProps {
  question: AgentQuestion
  /** Rejects when the answer did not arrive. */
  onResolve(questionId: string, answer: string): Promise<void>
}

/** Asks what the agent wants to know. An option answers at once, and the composer takes words of one's own. */
export function QuestionCard({ question, onResolve }: QuestionCardProps) {
  const { t } = useTranslation()
  // Generated per card, so that several cards on one page each label their own section.
  const titleId = useId()
  // An option's text is its label, its React key and the answer sent back, so the options of one
  // question must differ from each other.
  const { questionId, options, notes } = question
  // One state for the whole card: once `isSent` is true, all options are disabled, not just the
  // one that was clicked.
  const { isSent, error, answer } = useAnswer()
  return (
    <section aria-labelledby={titleId} className="rounded-block border border-accent/50 bg-surface px-4 py-3">
      <h2 id={titleId} className="font-semibold text-pretty wrap-anywhere">
        {question.question}
      </h2>
      <AskingAgent agentSessionId={question.agentSessionId} />
      {notes && <p className="mt-1 text-pretty wrap-anywhere whitespace-pre-wrap text-muted">{notes}</p>}
      <div className="mt-3 flex flex-col gap-2" {...answerButtons}>
        {options.map((option) => (
          <Button
            key={option}
            variant="secondary"
            className="h-auto min-h-control justify-start py-1 text-left font-normal wrap-anywhere whitespace-normal"
            disabled={isSent}
            onClick={() => void answer(() => onResolve(questionId, option))}
          >
            {option}
          </Button>
        ))}
      </div>
      {error && <InlineError className="mt-2">{t('approval.answerFailed', { error })}</InlineError>}
    </section>
  )
}
