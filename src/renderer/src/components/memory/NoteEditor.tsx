import type { ProjectMemoryEntry } from '@loomdesk/ipc/areas/memory'
import { MEMORY_ENTRY_KINDS } from '@loomdesk/ipc/constants/memory'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { Select, takeFocus, Textarea } from '../ui/index.ts'
import { MemoryForm } from './MemoryForm.tsx'

interface NoteEditorProps {
  sessionId: string
  /** Absent for a new one. */
  note?: ProjectMemoryEntry
  onClose(): void
  onChange(): Promise<void>
}

export function NoteEditor({ sessionId, note, onClose, onChange }: NoteEditorProps) {
  const { t } = useTranslation()
  const [kind, setKind] = useState(note?.kind ?? 'convention')
  const [text, setText] = useState(note?.text ?? '')
  const save = async () => {
    const content = { sessionId, kind, text }
    if (note) await invoke('projectMemory:update', { ...content, id: note.id })
    else await invoke('projectMemory:create', content)
    await onChange()
  }
  const remove = async ({ id }: ProjectMemoryEntry) => {
    await invoke('projectMemory:delete', { sessionId, id })
    await onChange()
  }
  return (
    <MemoryForm onSave={save} onDelete={note && (() => remove(note))} onClose={onClose}>
      <Textarea
        ref={takeFocus}
        aria-label={t('memory.note')}
        placeholder={t('memory.notePlaceholder')}
        required
        minRows={2}
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
      <Select
        aria-label={t('memory.kind')}
        options={MEMORY_ENTRY_KINDS.map((value) => ({ value, label: t(`memory.kinds.${value}`) }))}
        value={kind}
        onChange={(event) => setKind(event.target.value as typeof kind)}
        className="self-start"
      />
    </MemoryForm>
  )
}
