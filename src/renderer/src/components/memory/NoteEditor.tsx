/*
 * Edits one note of a project's memory, or writes a new one if none is given. What is typed goes
 * into a draft in the store, while MemoryForm decides when to save, delete or leave it. Saving and
 * deleting both wait for onChange before the form ends the draft and closes.
 */
import type { MemoryPlace, ProjectMemoryEntry } from '@loomdesk/ipc/areas/memory'
import { MEMORY_ENTRY_KINDS } from '@loomdesk/ipc/constants/memory'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { useDraft } from '../../store/index.ts'
import { Select, takeFocus, Textarea } from '../ui/index.ts'
import { MemoryForm } from './MemoryForm.tsx'
import { keyOfPlace } from './projectMemory.ts'

interface NoteEditorProps {
  place: MemoryPlace
  /** Absent for a new one. */
  note?: ProjectMemoryEntry
  onClose(): void
  onChange(): Promise<void>
}

export function NoteEditor({ place, note, onClose, onChange }: NoteEditorProps) {
  const { t } = useTranslation()
  // The key holds the place and the note's id, so drafts of different notes stay apart. For a new
  // note the id part reads "undefined", which gives each place one draft for new notes.
  const { value, write, end } = useDraft(
    `note ${keyOfPlace(place)} ${note?.id}`,
    {
      kind: note?.kind ?? 'convention',
      text: note?.text ?? '',
    },
    { isKept: true },
  )
  const { kind, text } = value
  const save = async () => {
    const content = { ...place, ...value }
    if (note) await invoke('projectMemory:update', { ...content, id: note.id })
    else await invoke('projectMemory:create', content)
    // If invoke fails, this is not reached, and neither are onEnd and onClose in MemoryForm, so
    // the draft survives.
    await onChange()
  }
  const remove = async ({ id }: ProjectMemoryEntry) => {
    await invoke('projectMemory:delete', { ...place, id })
    await onChange()
  }
  return (
    <MemoryForm onSave={save} onDelete={note && (() => remove(note))} onEnd={end} onClose={onClose}>
      <Textarea
        ref={takeFocus}
        aria-label={t('memory.note')}
        placeholder={t('memory.notePlaceholder')}
        required
        minRows={2}
        value={text}
        onChange={(event) => write({ ...value, text: event.target.value })}
      />
      <Select
        aria-label={t('memory.kind')}
        options={MEMORY_ENTRY_KINDS.map((option) => ({ value: option, label: t(`memory.kinds.${option}`) }))}
        value={kind}
        onChange={(event) => write({ ...value, kind: event.target.value as typeof kind })}
        className="self-start"
      />
    </MemoryForm>
  )
}
