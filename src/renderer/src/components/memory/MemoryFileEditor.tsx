/*
 * Edits one remembered file without silently overwriting what was written to it meanwhile. The
 * text read from the backend is kept apart from the draft, and each save sends it along as what
 * the person has seen. If the backend refuses because the file has changed, the newer text is read
 * and shown below the draft, and the next save counts that one as seen.
 */
import { formatError } from '@loomdesk/engine-shared/browser'
import type { MemoryPlace, MemoryText } from '@loomdesk/ipc/areas/memory'
import { useEffect, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke, Refusal } from '../../ipc/index.ts'
import { useDraft } from '../../store/index.ts'
import { Field, InlineError, Input, Skeleton, takeFocus, Textarea } from '../ui/index.ts'
import { MemoryForm } from './MemoryForm.tsx'
import { keyOfPlace } from './projectMemory.ts'

interface MemoryFileEditorProps {
  place: MemoryPlace
  fileName: string
  /** The index can be emptied, but not deleted. */
  isIndex?: boolean
  onClose(): void
  onChange(): Promise<void>
}

interface Draft extends MemoryText {
  /** What the file said when the person began. */
  began: MemoryText
}

/** What an agent has saved: the sentence by which it is found, and the text behind it. */
export function MemoryFileEditor({ place, fileName, isIndex, onClose, onChange }: MemoryFileEditorProps) {
  const { t } = useTranslation()
  const [saved, setSaved] = useState<MemoryText>()
  // Place and file name make up the key, so drafts of different files stay apart. Until the file
  // is read, there is nothing to begin from.
  const {
    value: draft,
    write,
    end,
  } = useDraft<Draft | undefined>(`memory ${keyOfPlace(place)} ${fileName}`, saved && { ...saved, began: saved }, {
    isKept: true,
  })
  const [error, setError] = useState<string>()
  useEffect(() => {
    // Runs again whenever the place is another object, even one with the same content, so the
    // parent has to keep it stable, as the memory card does with useMemo.
    invoke('memory:read', { ...place, fileName }).then(setSaved, (failure: unknown) => setError(formatError(failure)))
  }, [place, fileName])
  if (error !== undefined) return <InlineError>{error}</InlineError>
  // A draft alone is not enough, since saving and the comparison below both need what the file
  // says now.
  if (!draft || !saved) return <Skeleton className="h-24" />

  // Files that agents keep by subject have no sentence.
  const { description, text, began } = draft
  const save = async () => {
    try {
      await invoke('memory:write', { ...place, fileName, description, text, seen: saved })
    } catch (failure) {
      const isChanged = failure instanceof Refusal && failure.code === 'memoryRefusal.changed'
      // Only the seen text is replaced. The draft keeps the person's words and what they began
      // from, so the two now differ and the notice below appears.
      if (isChanged) setSaved(await invoke('memory:read', { ...place, fileName }))
      // Thrown on so that the form learns that nothing was saved, after a change by others, too.
      throw failure
    }
    await onChange()
  }
  const remove = async () => {
    await invoke('memory:delete', { ...place, fileName })
    await onChange()
  }
  return (
    <MemoryForm onSave={save} onDelete={isIndex ? undefined : remove} onEnd={end} onClose={onClose}>
      {description !== undefined && (
        <Field label={t('memory.description')} hint={t('memory.descriptionHint')}>
          <Input
            ref={takeFocus}
            required
            value={description}
            onChange={(event) => write({ ...draft, description: event.target.value })}
          />
        </Field>
      )}
      <Textarea
        ref={description === undefined ? takeFocus : undefined}
        aria-label={t('memory.text', { file: fileName })}
        minRows={3}
        maxRows={16}
        value={text}
        onChange={(event) => write({ ...draft, text: event.target.value })}
      />
      {JSON.stringify(began) !== JSON.stringify(saved) && (
        <div aria-live="polite">
          <p className="text-warning">{t('memory.changed')}</p>
          <p className="mt-1 max-h-48 overflow-auto border-l-2 border-border-strong pl-3 whitespace-pre-wrap">
            {[saved.description, saved.text].filter(Boolean).join('\n\n')}
          </p>
        </div>
      )}
    </MemoryForm>
  )
}
