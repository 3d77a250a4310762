import { ArrowUp, Paperclip } from 'lucide-react'
import { useRef, type MouseEvent, type ReactNode } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { DictationButton } from '../dictation/index.ts'
import { EffortMenu } from '../sessions/EffortMenu.tsx'
import { ModeMenu } from '../sessions/ModeMenu.tsx'
import type { ComposerSettings } from '../sessions/turnSettings.ts'
import { cn, IconButton, StopIcon } from '../ui/index.ts'
import { ModelMenu } from './ModelMenu.tsx'
import { UsageOrb } from './UsageOrb.tsx'

interface ComposerBarProps {
  draftId: string
  settings: ComposerSettings
  /** In a low window, only the buttons at its end are there, beside the text. */
  makesRoom: boolean
  /** Stands before the other buttons at the end. */
  alerts: ReactNode
  canSend: boolean
  isStopping: boolean
  hasTerminals: boolean
  onAttach(files: readonly File[]): void
  /** Absent while no turn runs. */
  onStop?: (() => void) | undefined
  onSend(): void
  /** Gives the focus back to the text. */
  focusText(): void
}

/** The settings of the next turn and the buttons, below the text. */
export function ComposerBar(props: ComposerBarProps) {
  const { draftId, settings, makesRoom, alerts, canSend, isStopping, hasTerminals } = props
  const { onAttach, onStop, onSend, focusText } = props
  const { t } = useTranslation()
  const picker = useRef<HTMLInputElement>(null)

  const keepFocus = (act: () => unknown) => ({
    // The text field keeps the focus, and a phone its keyboard.
    onMouseDown: (event: MouseEvent) => event.preventDefault(),
    onClick(event: MouseEvent) {
      // A double click means once: after the first half, another message may stand there.
      if (event.detail > 1) return
      act()
      if (event.detail === 0) focusText()
    },
  })

  return (
    <div
      className={cn(
        'flex flex-wrap items-center gap-1 p-2 pt-1',
        makesRoom && 'low:absolute low:right-0 low:bottom-0 low:p-1 low:*:not-last:hidden',
      )}
    >
      <ModeMenu settings={settings} />
      <ModelMenu settings={settings} />
      <EffortMenu settings={settings} />
      <UsageOrb settings={settings} />
      <div className="ml-auto flex items-center gap-1">
        <input
          ref={picker}
          type="file"
          multiple
          hidden
          onChange={({ target }) => {
            onAttach([...(target.files ?? [])])
            // The same file can be chosen again.
            target.value = ''
          }}
        />
        {/* What comes and goes stands before the others, which keep their places: nobody stops an agent by mistake. */}
        {alerts}
        {(onStop || isStopping) && (
          <IconButton
            icon={StopIcon}
            label={t(hasTerminals ? 'composer.stopWithTerminals' : 'composer.stop')}
            variant="secondary"
            className="aria-disabled:opacity-50"
            aria-disabled={isStopping}
            {...keepFocus(() => !isStopping && onStop?.())}
          />
        )}
        <IconButton icon={Paperclip} label={t('composer.attach')} onClick={() => picker.current?.click()} />
        <DictationButton draftId={draftId} />
        <IconButton
          icon={ArrowUp}
          label={t('composer.send')}
          variant="primary"
          disabled={!canSend || isStopping}
          {...keepFocus(onSend)}
        />
      </div>
    </div>
  )
}
