import { useState, type KeyboardEvent } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { isMac } from '../../ipc/index.ts'
import {
  DEFAULT_WORKSPACE_KEYBINDINGS,
  findKeybindingConflicts,
  formatKeybinding,
  shortcutFromKeyboardEvent,
  useWorkspaceKeybindings,
  type WorkspaceKeybindingId,
} from '../../workspace/index.ts'
import { Button } from '../ui/index.ts'
import { Field } from './Field.tsx'

const labels = {
  commandPalette: 'settings.keybindingCommandPalette',
  settings: 'settings.keybindingSettings',
  focusMode: 'settings.keybindingFocusMode',
} as const satisfies Record<WorkspaceKeybindingId, string>

const ids = Object.keys(labels) as WorkspaceKeybindingId[]

/** The window's shortcuts. A press on one has the next keys take its place. */
export function ShortcutFields() {
  const { t } = useTranslation()
  const { keybindings, invalidIds, setKeybindings } = useWorkspaceKeybindings()
  const conflicts = findKeybindingConflicts(keybindings)
  const explain = (id: WorkspaceKeybindingId): string | undefined => {
    if (invalidIds.includes(id)) return t('settings.keybindingInvalid')
    const rival = conflicts.find((group) => group.includes(id))?.find((other) => other !== id)
    return rival && t('settings.keybindingConflict', { other: t(labels[rival]) })
  }
  const isDefault = ids.every((id) => keybindings[id] === DEFAULT_WORKSPACE_KEYBINDINGS[id])
  return (
    <>
      {ids.map((id) => (
        <Field key={id} label={t(labels[id])} hint={explain(id)}>
          <ShortcutRecorder
            label={t(labels[id])}
            binding={keybindings[id]}
            onRecord={(binding) => setKeybindings((current) => ({ ...current, [id]: binding }))}
          />
        </Field>
      ))}
      {!isDefault && (
        <div>
          <Button variant="secondary" size="sm" onClick={() => setKeybindings({ ...DEFAULT_WORKSPACE_KEYBINDINGS })}>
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
  const [isRecording, setRecording] = useState(false)
  const shown = isRecording
    ? t('settings.keybindingRecord')
    : formatKeybinding(binding, isMac) || t('settings.keybindingNone')
  const record = (event: KeyboardEvent) => {
    if (!isRecording) return
    const pressed = shortcutFromKeyboardEvent(event)
    // Tab alone moves on as always, which ends the recording.
    if (event.key === 'Tab' && !pressed) return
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
