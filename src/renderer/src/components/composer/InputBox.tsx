import { formatError } from '@loomdesk/engine-shared/browser'
import { memo, useEffect, useEffectEvent, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { useLiveRun, useSession } from '../sessions/index.ts'
import { Composer } from './Composer.tsx'
import { focusComposer } from './focusComposer.ts'
import { resumeSending, sendMessage } from './outbox.ts'
import { stopTurn } from './stopTurn.ts'
import { useSessionTurnSettings } from './turnSettings.ts'

export interface InputBoxProps {
  sessionId: string
  /** A message leaves. */
  onSend?(): void
  /** Opens the new-session screen for the folder. */
  onClear(folder?: string): void
  onOpenSettings(section: string): void
}

/** The composer of a session. With properties that stay the same it renders for itself, however often its host does. */
export const InputBox = memo(function InputBox(props: InputBoxProps) {
  // Each session has errors, menus and a place in its history of its own.
  return <SessionComposer key={props.sessionId} {...props} />
})

function SessionComposer({ sessionId, onSend, onClear, onOpenSettings }: InputBoxProps) {
  const { t } = useTranslation()
  const session = useSession(sessionId)
  const settings = useSessionTurnSettings(sessionId)
  const isBusy = useLiveRun(sessionId, ({ busy }) => busy)
  const [stopError, setStopError] = useState<string | null>(null)
  const recipient = { id: sessionId, title: session?.title ?? '' }

  const resume = useEffectEvent(() => resumeSending(recipient))
  useEffect(() => {
    // Whoever walks through the sessions by keyboard stays in their list.
    if (!document.querySelector('nav :focus-visible')) focusComposer(sessionId)
    resume()
  }, [sessionId])

  return (
    <Composer
      draftId={sessionId}
      workspace={{ sessionId }}
      placeholder={t(isBusy ? 'composer.placeholderBusy' : 'composer.placeholder')}
      settings={settings}
      onOpenSettings={onOpenSettings}
      onSubmit={(prompt, delivery) => {
        setStopError(null)
        onSend?.()
        void sendMessage(recipient, { ...prompt, delivery })
      }}
      onStop={isBusy ? () => stopTurn(sessionId).catch((failure) => setStopError(formatError(failure))) : undefined}
      onClear={() => onClear(session?.projectPath)}
      error={stopError}
    />
  )
}
