/*
 * Shows one row per command with a button that records a new key combination, and a button that
 * restores the defaults once any binding differs from them. The bindings live in the workspace
 * hook; a recorder holds only whether it is listening, and hands a finished combination up through
 * `onRecord`. Hints about invalid or clashing keys are worked out anew from the current bindings
 * on each render.
 */
import { useState, type KeyboardEvent } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { isMac } from '../../ipc/index.ts'
import {
  findKeybindingConflicts,
  formatKeybinding,
  shortcutFromKeyboardEvent,
} from '../../contributions/keybindings.ts'
import { useWorkspaceKeybindings } from '../../contributions/useWorkspaceKeybindings.ts'
import { Button } from '../ui/index.ts'
import { SettingRow } from '../ui/SettingRow.tsx'

/** The window's shortcuts. A press on one has the next keys take its place. */
export function ShortcutFields() {
  const { t } = useTranslation()
  const { commands, defaults, keybindings, invalidIds, setKeybindings } = useWorkspaceKeybindings()
  const conflicts = findKeybindingConflicts(keybindings)
  // An invalid binding is reported before a conflict, so a row shows one hint at most.
  const explain = (id: string): string | undefined => {
    if (invalidIds.includes(id)) return t('settings.keybindingInvalid')
    // Only the first other member of the group is named: in a group of a, b and c, the row of a
    // names b, while b and c both name a.
    const rivalId = conflicts.find((group) => group.includes(id))?.find((other) => other !== id)
    const rival = commands.find((command) => command.id === rivalId)
    return rival && t('settings.keybindingConflict', { other: t(rival.label) })
  }
  const isDefault = commands.every(({ id }) => keybindings[id] === defaults[id])
  return (
    <>
      {commands.map(({ id, label }) => (
        <SettingRow key={id} label={t(label)} hint={explain(id)}>
          <ShortcutRecorder
            label={t(label)}
            binding={keybindings[id] ?? null}
            onRecord={(binding) => setKeybindings((current) => ({ ...current, [id]: binding }))}
          />
        </SettingRow>
      ))}
      {!isDefault && (
        <div>
          <Button variant="secondary" size="sm" onClick={() => setKeybindings(defaults)}>
            {t('settings.keybindingsRestore')}
          </Button>
        </div>
      )}
    </>
  )
}

interface ShortcutRecorderProps {
  label: string
  binding: string | null
  onRecord(binding: string): void
}

function ShortcutRecorder({ label, binding, onRecord }: ShortcutRecorderProps) {
  const { t } = useTranslation()
  // Leaving the button also ends the recording through `onBlur`, so keys pressed elsewhere are not
  // taken.
  const [isRecording, setRecording] = useState(false)
  const shown = isRecording
    ? t('settings.keybindingRecord')
    : formatKeybinding(binding, isMac) || t('settings.keybindingNone')
  const record = (event: KeyboardEvent) => {
    if (!isRecording) return
    // Stays empty for keys that make no shortcut; those are swallowed below and the recording goes
    // on until a usable combination, Escape or a loss of focus.
    const pressed = shortcutFromKeyboardEvent(event)
    // Tab alone moves on as always, which ends the recording.
    if (event.key === 'Tab' && !pressed) return
    // Without this, Enter would also click the focused button, and handlers further up would see
    // the keys meant for the recording.
    event.preventDefault()
    event.stopPropagation()
    if (pressed) onRecord(pressed)
    if (pressed || event.key === 'Escape') setRecording(false)
  }
  return (
    <Button
      variant="secondary"
      aria-label={`${label}: ${shown}`}
      data-global-shortcuts-disabled
      onClick={() => setRecording(true)}
      onKeyDown={record}
      onBlur={() => setRecording(false)}
      className={isRecording ? 'border-accent text-accent' : undefined}
    >
      {shown}
    </Button>
  )
}
