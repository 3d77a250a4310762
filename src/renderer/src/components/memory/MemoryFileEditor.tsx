import { formatError } from '@loomdesk/engine-shared/browser'
import type { MemoryPlace } from '@loomdesk/ipc/areas/memory'
import { useEffect, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { useDraft } from '../../store/index.ts'
import { Field, InlineError, Input, Skeleton, takeFocus, Textarea } from '../ui/index.ts'
import { MemoryForm } from './MemoryForm.tsx'
import { keyOfPlace } from './projectMemory.ts'

interface MemoryFileEditorProps {
  place: MemoryPlace
  fileName: string
  onClose(): void
  onChange(): Promise<void>
}

interface Draft {
  /** Files that agents keep by subject have none. */
  description?: string
  text: string
}

/** What an agent has saved: the sentence by which it is found, and the text behind it. */
export function MemoryFileEditor({ place, fileName, onClose, onChange }: MemoryFileEditorProps) {
  const { t } = useTranslation()
  const [saved, setSaved] = useState<Draft>()
  // An agent may write it anew, and a draft of the old text would undo that.
  const {
    value: draft,
    write,
    end,
  } = useDraft(`memory ${keyOfPlace(place)} ${fileName} ${JSON.stringify(saved)}`, saved)
  const [error, setError] = useState<string>()
  useEffect(() => {
    invoke('memory:read', { ...place, fileName }).then(setSaved, (failure: unknown) => setError(formatError(failure)))
  }, [place, fileName])
  if (error !== undefined) return <InlineError>{error}</InlineError>
  if (!draft) return <Skeleton className="h-24" />

  const change = async (work: Promise<unknown>) => {
    await work
    await onChange()
  }
  const { description, text } = draft
  return (
    <MemoryForm
      onSave={() => change(invoke('memory:write', { ...place, fileName, ...draft }))}
      onDelete={() => change(invoke('memory:delete', { ...place, fileName }))}
      onEnd={end}
      onClose={onClose}
    >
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
    </MemoryForm>
  )
}
