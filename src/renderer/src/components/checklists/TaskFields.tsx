/*
 * Renders the form for the task that is open in the checklist's editor. The draft lives in that
 * editor and not in this component: each input sends its change there and is drawn again from the
 * store. Where somebody else has written a different value, the field shows it as a hint. Without
 * write access the surrounding fieldset disables all the inputs at once.
 */
import { CHECKLIST_STATUSES } from '@loomdesk/ipc/constants/checklist'
import { useState, type ReactNode } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { tellFailure, useStore } from '../../store/index.ts'
import { useCanWrite } from '../projects/useCanWrite.ts'
import { Button, ConfirmModal, Field, InlineError, Input, Select, Textarea } from '../ui/index.ts'
import type { Checklist } from './checklist.ts'
import { editorOf, type TaskDraft } from './taskEditor.ts'

/**
 * An emptied date input gives an empty string, which is turned into null before it reaches the
 * draft; null is turned back into an empty string for display.
 */
const DATES = ['startDate', 'dueDate', 'endDate'] as const
/**
 * Unlike the dates, an emptied text stays an empty string in the draft.
 */
const TEXTS = ['detail', 'comments'] as const

/** What is written of the open task. Closing it saves. */
export function TaskFields({ checklist }: { checklist: Checklist }) {
  const { t } = useTranslation()
  const canWrite = useCanWrite()
  const editor = editorOf(checklist)
  const edit = useStore(editor)
  const [isDeleting, setDeleting] = useState(false)
  // No task is open. The return has to stay below the hooks, which React needs in the same order
  // on every render.
  if (!edit) return null
  const { base, draft, error, theirs } = edit
  const remove = async () => {
    await checklist.hideItem(base.id)
    // Comes after the hiding has succeeded. If it is refused, the draft stays open with what the
    // person has written.
    editor.discard()
  }
  // Tells three cases apart: undefined means there is nothing to show for this field, an empty
  // value means the other side has cleared it, and anything else is shown as text. So `{ dueDate:
  // null }` in `theirs` gives the "empty" hint at the due date and none at the title.
  const hint = (field: keyof TaskDraft): ReactNode => {
    const text = theirs[field]
    // Has to come before the check for empty values, or every field without a foreign value would
    // claim to have been cleared.
    if (text === undefined) return undefined
    if (!text) return t('checklists.theirsEmpty')
    // A status is a key such as `in_progress`, so it is translated; the other fields are shown as
    // written.
    const shown = field === 'status' ? t(`checklists.status.${theirs.status!}`) : text
    return <span className="whitespace-pre-wrap text-fg">{t('checklists.theirs', { text: shown })}</span>
  }
  return (
    <fieldset disabled={!canWrite} className="@container flex min-w-0 flex-col gap-3 px-3 pt-1 pb-3 sm:pl-10">
      {error && (
        <InlineError
          action={
            <Button size="sm" variant="secondary" onClick={editor.discard}>
              {t('checklists.discard')}
            </Button>
          }
        >
          {error}
        </InlineError>
      )}
      <Field label={t('checklists.field.title')} hint={hint('title')}>
        <Input
          value={draft.title}
          onChange={(event) => editor.change({ title: event.target.value })}
          onKeyDown={(event) => {
            // Enter in the title closes the task, which saves it, except while a composition is
            // being confirmed.
            if (event.key === 'Enter' && !event.nativeEvent.isComposing) void editor.close()
          }}
        />
      </Field>
      <div className="grid grid-cols-2 gap-3 @lg:grid-cols-4">
        <Field label={t('checklists.field.status')} hint={hint('status')}>
          <Select
            options={CHECKLIST_STATUSES.map((value) => ({ value, label: t(`checklists.status.${value}`) }))}
            value={draft.status}
            onChange={(event) => editor.change({ status: event.target.value as TaskDraft['status'] })}
            className="w-full"
          />
        </Field>
        {DATES.map((field) => (
          <Field key={field} label={t(`checklists.field.${field}`)} hint={hint(field)}>
            <Input
              type="date"
              value={draft[field] ?? ''}
              onChange={(event) => editor.change({ [field]: event.target.value || null })}
            />
          </Field>
        ))}
      </div>
      {TEXTS.map((field) => (
        <Field key={field} label={t(`checklists.field.${field}`)} hint={hint(field)}>
          <Textarea
            minRows={2}
            value={draft[field]}
            onChange={(event) => editor.change({ [field]: event.target.value })}
          />
        </Field>
      ))}
      {canWrite && (
        <div className="flex items-center justify-between gap-3">
          <span className="text-secondary text-subtle">{t('checklists.savedOnClose')}</span>
          <Button variant="ghost" size="sm" className="text-error" onClick={() => setDeleting(true)}>
            {t('checklists.deleteTask')}
          </Button>
        </div>
      )}
      <ConfirmModal
        open={isDeleting}
        onOpenChange={setDeleting}
        title={t('checklists.deleteTaskTitle', { task: base.title })}
        description={t('checklists.deleteTaskText')}
        confirmLabel={t('checklists.deleteTask')}
        cancelLabel={t('common.cancel')}
        destructive
        onConfirm={() => void tellFailure(remove(), t('checklists.failed'))}
      />
    </fieldset>
  )
}
