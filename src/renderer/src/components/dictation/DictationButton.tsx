import { Mic } from 'lucide-react'
import { useContext, useEffect, useRef, useState, type MouseEvent, type PointerEvent } from 'react'
import { WorkbenchContext } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useConfigValue, useStore } from '../../store/index.ts'
import { Button, cn, Icon, Tooltip } from '../ui/index.ts'
import { dictationOf } from './dictation.ts'
import { DictationSettingsDialog } from './DictationSettingsDialog.tsx'

/** A press that lasts this long ends the recording with its release. After a shorter one, the recording goes on. */
const HOLD_MS = 500

/** Listens from one press to the next, or as long as it is held. */
export function DictationButton({ draftId }: { draftId: string }) {
  const { t } = useTranslation()
  const workbench = useContext(WorkbenchContext)
  const [providerId] = useConfigValue('dictation.providerId')
  const dictation = dictationOf(draftId)
  const state = useStore(dictation.state)
  const pressedAt = useRef<number>(undefined)

  // Leaving the conversation ends the recording.
  useEffect(() => () => dictation.stop(), [dictation])

  const begin = () => {
    if (providerId) void dictation.start(providerId)
    else workbench?.openDialog(DictationSettingsDialog, {})
  }
  const isOn = state.status === 'listening' || state.status === 'starting'
  const isFree = !isOn && state.status !== 'transcribing'

  const press = (event: PointerEvent<HTMLButtonElement>) => {
    if (event.button !== 0 || !isFree || !providerId) return
    event.currentTarget.setPointerCapture(event.pointerId)
    pressedAt.current = event.timeStamp
    begin()
  }
  const release = ({ detail, timeStamp }: MouseEvent) => {
    const began = pressedAt.current
    pressedAt.current = undefined
    if (began !== undefined) {
      if (timeStamp - began >= HOLD_MS) dictation.stop()
    } else if (detail > 1) return
    else if (isOn) dictation.stop()
    else if (isFree) begin()
    else dictation.cancel()
  }
  // The text field keeps the focus, and a phone its keyboard.
  const handlers = {
    onMouseDown: (event: MouseEvent) => event.preventDefault(),
    onPointerDown: press,
    onClick: release,
    // A finger that rests asks for no menu.
    onContextMenu: (event: MouseEvent) => event.preventDefault(),
  }
  const label = t(isFree ? 'dictation.speak' : isOn ? 'dictation.stop' : 'dictation.cancel')
  return (
    <Tooltip content={label}>
      {/* One button for all states: if it were replaced during a press, its release would be lost. */}
      <Button
        variant={isFree ? 'ghost' : 'secondary'}
        aria-label={isFree ? label : undefined}
        className={cn('touch-none tabular-nums', isFree ? 'w-control px-0' : 'px-2 text-accent')}
        {...handlers}
      >
        <Icon icon={Mic} />
        {isOn && <span className="max-sm:sr-only">{t('dictation.listening')}</span>}
        {state.status === 'listening' && <Seconds since={state.since} />}
        {state.status === 'transcribing' && t('dictation.transcribing')}
      </Button>
    </Tooltip>
  )
}

function Seconds({ since }: { since: number }) {
  const [now, setNow] = useState(since)
  useEffect(() => {
    const timer = setInterval(() => setNow(performance.now()), 250)
    return () => clearInterval(timer)
  }, [])
  const seconds = Math.floor((now - since) / 1000)
  return (
    // Read out each second, it would be heard by the microphone.
    <span aria-hidden>
      {Math.floor(seconds / 60)}:{String(seconds % 60).padStart(2, '0')}
    </span>
  )
}
