import { formatError } from '@loomdesk/engine-shared/browser'
import { memo, useEffect, useEffectEvent, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { useLiveRun, useSession } from '../sessions/index.ts'
import { clearSessionDraft, readDraft } from './sessionDrafts.ts'
import { Composer, type Delivery } from './Composer.tsx'
import { deliverPrompt, recoverPrompts, type Prompt } from './delivery.ts'
import { focusComposer } from './focusComposer.ts'
import { recordPrompt } from './promptHistory.ts'
import { onSendRequest } from './sendRequests.ts'
import { stopTurn } from './stopTurn.ts'
import { useSessionTurnSettings } from './turnSettings.ts'

export interface InputBoxProps {
  sessionId: string
  /** Ends when the main process has accepted the prompt. After a failure the prompt is back in the composer. */
  onSubmit(text: string, images: string[] | undefined, delivery: Delivery | undefined): Promise<void>
  /** Shows what went wrong with the last prompt, until it is called with null. Without it the composer does. */
  onSendError?(message: string | null): void
  /** Opens the new-session screen for the folder. */
  onClear(folder?: string): void
  onOpenSettings(section: string): void
}

/** The composer of a session. With properties that stay the same it renders for itself, however often its host does. */
export const InputBox = memo(function InputBox(props: InputBoxProps) {
  // Each session has errors, menus and a place in its history of its own.
  return <SessionComposer key={props.sessionId} {...props} />
})

function SessionComposer({ sessionId, onSubmit, onSendError, onClear, onOpenSettings }: InputBoxProps) {
  const { t } = useTranslation()
  const session = useSession(sessionId)
  const settings = useSessionTurnSettings(sessionId)
  const isBusy = useLiveRun(sessionId, ({ busy }) => busy)
  const [error, setError] = useState<string | null>(null)
  const showSendError = onSendError ?? setError

  const submit = async (prompt: Prompt, delivery: Delivery | undefined) => {
    setError(null)
    showSendError(null)
    const { text, images } = prompt
    try {
      await deliverPrompt(sessionId, prompt, () =>
        onSubmit(text, images.length > 0 ? [...images] : undefined, delivery),
      )
      recordPrompt(sessionId, text)
    } catch (failure) {
      showSendError(formatError(failure))
    }
  }

  const sendDraft = useEffectEvent(() => {
    const { text, images } = readDraft(sessionId)
    // The person was faster.
    if (!text && images.length === 0) return
    clearSessionDraft(sessionId)
    void submit({ text, images }, undefined)
  })
  useEffect(() => {
    // Whoever walks through the sessions by keyboard stays in their list.
    if (!document.querySelector('nav :focus-visible')) focusComposer(sessionId)
    recoverPrompts(sessionId)
    return onSendRequest(sessionId, () => sendDraft())
  }, [sessionId])

  return (
    <Composer
      draftId={sessionId}
      workspace={{ sessionId }}
      placeholder={t(isBusy ? 'composer.placeholderBusy' : 'composer.placeholder')}
      settings={settings}
      onOpenSettings={onOpenSettings}
      onSubmit={(prompt, delivery) => void submit(prompt, delivery)}
      onStop={isBusy ? () => stopTurn(sessionId).catch((failure) => setError(formatError(failure))) : undefined}
      onClear={() => onClear(session?.projectPath)}
      error={error}
    />
  )
}
