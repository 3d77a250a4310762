/*
 * Turns a failed turn or an unsent message into a row with a headline, the engine's text where it
 * adds something, and ways to go on. The failure's fields are first reduced to a few values,
 * namely the wanted sign-in, the time a plan resumes and the list of retries, and the markup then
 * depends on these. Buttons and the sign-in step appear while the event is the last one. Retrying
 * goes through the handlers, wrapped in `answer`, so that its progress and error show up in this
 * row.
 */
import type { FailureKind } from '@loomdesk/engine-shared/browser'
import { CircleAlert } from 'lucide-react'
import { formatEnd } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { findWantedSignIn } from '../providers/signIns.ts'
import { Button, cn, Icon, InlineError } from '../ui/index.ts'
import { translateEngineText } from '../sessions/translateEngineText.ts'
import { answerButtons, useAnswer } from '../ui/useAnswer.ts'
import type { ErrorEvent } from './chatEvent.ts'
import type { RowHandlers } from './ChatEventRow.tsx'
import { TurnStampRow } from './messageRows.tsx'
import { SignInFirst } from './SignInFirst.tsx'

/** What is wrong with them can be mended in the settings. */
const KINDS_OF_PROVIDER: readonly (FailureKind | undefined)[] = ['credit', 'key', 'model', 'connection']

/** What went wrong in one sentence, the provider's own words, and the next step as long as nothing else has happened. */
export function ErrorRow({ event, handlers }: { event: ErrorEvent; handlers: RowHandlers }) {
  const { t } = useTranslation()
  const { failure, notSent, isLast, turnStamp } = event
  const { kind, mayBeImages, message, retryAt } = failure
  // Both retry buttons and the retry after a sign-in share this one state, so an error from
  // whichever ran is shown in the same place.
  const { isSent, error, answer } = useAnswer()
  const wantedSignIn = findWantedSignIn(message)
  // A `retryAt` counts as a plan's end for `credit` alone; `busy` has its own sentence for it.
  // Once this is set, the headline names the time and the engine's message below is left out.
  const planResumesAt = kind === 'credit' ? retryAt : undefined
  // The order decides, since several conditions can hold at once: `busy` with a `retryAt` names
  // the time even if `mayBeImages` is set, while `busy` without one falls through to the images
  // sentence or to `turnError.busy`. A failure without a kind ends at the general sentence.
  const describe = () => {
    if (notSent) return t('chat.sendFailed')
    if (wantedSignIn) return translateEngineText(message)
    if (kind === 'busy' && retryAt !== undefined) return t('turnError.busyUntil', { time: formatEnd(retryAt) })
    if (planResumesAt !== undefined) return t('turnError.planUntil', { time: formatEnd(planResumesAt) })
    if (mayBeImages) return t('turnError.mayBeImages')
    return t(kind ? `turnError.${kind}` : 'chat.turnFailed')
  }
  // Each entry is one button, and its value is the `withoutImages` argument of `onRetry`. With
  // `mayBeImages` the person gets both choices; kind `images` gives `[true]`, a single retry
  // without images; anything else gives `[false]`, a plain retry. A `true` in the list also brings
  // up the note about images.
  const retries = mayBeImages ? [false, true] : [kind === 'images']
  // The conversation went on.
  const isPast = turnStamp && !isLast
  return (
    <div
      className={cn(
        'flex gap-2 rounded-block border px-3 py-2.5',
        isPast ? 'border-border text-muted' : 'border-error/40 bg-error/6',
      )}
    >
      <Icon icon={CircleAlert} className={cn('mt-0.5', isPast ? 'text-subtle' : 'text-error')} />
      <div className="flex min-w-0 flex-1 flex-col items-start gap-2">
        <div className="flex flex-wrap items-center justify-between gap-x-3 self-stretch">
          <p className="font-medium text-pretty">{describe()}</p>
          {turnStamp && <TurnStampRow {...turnStamp} />}
        </div>
        {!wantedSignIn && planResumesAt === undefined && (
          <p className="text-secondary wrap-anywhere whitespace-pre-wrap text-muted">{translateEngineText(message)}</p>
        )}
        {error && <InlineError>{error}</InlineError>}
        {isLast && retries.includes(true) && (
          <p className="text-secondary text-pretty text-muted">{t('chat.withoutImagesNote')}</p>
        )}
        {isLast && (
          <SignInFirst providerId={wantedSignIn} onSignedIn={() => void answer(() => handlers.onRetry(false))}>
            <div className="flex flex-wrap gap-2" {...answerButtons}>
              {retries.map((withoutImages) => (
                <Button
                  key={String(withoutImages)}
                  size="sm"
                  variant="secondary"
                  aria-disabled={isSent}
                  onClick={() => void answer(() => handlers.onRetry(withoutImages))}
                >
                  {t(withoutImages ? 'chat.retryWithoutImages' : 'chat.retry')}
                </Button>
              ))}
              {handlers.onNewSession && kind === 'context' && (
                <Button size="sm" variant="secondary" onClick={handlers.onNewSession}>
                  {t('command.newSession')}
                </Button>
              )}
              {handlers.onOpenProvider && KINDS_OF_PROVIDER.includes(kind) && (
                <Button size="sm" variant="secondary" onClick={handlers.onOpenProvider}>
                  {t('chat.openProvider')}
                </Button>
              )}
            </div>
          </SignInFirst>
        )}
      </div>
    </div>
  )
}
