/*
 * Draws the composer's button for the session mode and the menu that opens from it. The button
 * shows the label of the current mode, and the menu builds one radio item from each entry of
 * SESSION_MODES, in that order. A choice runs through the wrapper of useBackToComposer into
 * setMode. No mode is kept here, so the button changes only when the settings passed in do.
 */
import { SESSION_MODES } from '@loomdesk/ipc/page'
import type { SessionMode } from '@loomdesk/ipc'
import { ChevronDown, TriangleAlert } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import {
  Button,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
  Icon,
} from '../ui/index.ts'
import type { ComposerSettings } from './turnSettings.ts'
import { useBackToComposer } from './useBackToComposer.ts'

/**
 * The values are translation keys, not texts. `satisfies` makes a SessionMode without an entry a
 * type error, and `as const` keeps each key's literal type.
 */
export const SESSION_MODE_LABEL = {
  plan: 'newSession.modePlan',
  ask: 'newSession.modeAsk',
  auto: 'newSession.modeAuto',
  yolo: 'newSession.modeYolo',
} as const satisfies Record<SessionMode, string>

export const SESSION_MODE_HINT = {
  plan: 'newSession.modePlanHint',
  ask: 'newSession.modeAskHint',
  auto: 'newSession.modeAutoHint',
  yolo: 'newSession.modeYoloHint',
} as const satisfies Record<SessionMode, string>

export function ModeMenu({ settings: { sessionId, mode, setMode } }: { settings: ComposerSettings }) {
  const { t } = useTranslation()
  // The two belong together: `choosing` wraps the handler of a choice, and `onCloseAutoFocus`
  // steps in where the closing menu would give the focus back to its button.
  const { choosing, onCloseAutoFocus } = useBackToComposer(sessionId)
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button
          variant="ghost"
          size="sm"
          aria-label={t('composer.mode', { mode: t(SESSION_MODE_LABEL[mode]) })}
          className={isRiskyMode(mode) ? 'text-warning hover:text-warning aria-expanded:text-warning' : undefined}
        >
          {isRiskyMode(mode) && <Icon icon={TriangleAlert} size="sm" />}
          {t(SESSION_MODE_LABEL[mode])}
          <Icon icon={ChevronDown} size="xs" className="opacity-75" />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent className="w-92" onCloseAutoFocus={onCloseAutoFocus}>
        <DropdownMenuRadioGroup value={mode} onValueChange={choosing((next: string) => setMode(next as SessionMode))}>
          {SESSION_MODES.map((option) => (
            <DropdownMenuRadioItem
              key={option}
              value={option}
              description={t(SESSION_MODE_HINT[option])}
              className={isRiskyMode(option) ? 'text-warning' : undefined}
            >
              {t(SESSION_MODE_LABEL[option])}
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

/** In this mode nobody is asked any more. */
function isRiskyMode(mode: SessionMode): boolean {
  // For 'yolo' the button gets the warning colour and the triangle, its menu item the colour
  // alone.
  return mode === 'yolo'
}
