/*
 * Collects the title and pictures of a new task in a draft and adds it to the plan. The draft
 * lives in a store found by the plan's id, so typing changes that store and not the plan. Adding
 * follows a fixed order: empty the draft, announce the id, then write the item. If writing fails,
 * the draft is handed back and the error is shown.
 */
import { formatError } from '@loomdesk/engine-shared/browser'
import { Plus, Settings2 } from 'lucide-react'
import { memo, type KeyboardEvent } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { pushToast, useStore } from '../../store/index.ts'
import { ImageStrip } from '../attachments/ImageStrip.tsx'
import { addImages, findPastedImages, readImages } from '../attachments/imageIntake.ts'
import { IconButton, takeFocus, Textarea } from '../ui/index.ts'
import type { PlanEdits } from './planEdits.ts'
import { taskDefaults } from './taskDefaults.ts'
import { emptyTask, returnTask, taskDraftOf } from './taskDrafts.ts'

interface TaskComposerProps {
  planId: string
  edits: PlanEdits
  onOpenDefaults(): void
  /** A task with this id is on its way into the plan. */
  onAdd(id: string): void
}

/** Where people write one task after the other. With properties that stay the same, no change of the plan draws it again. */
export const TaskComposer = memo(function TaskComposer(props: TaskComposerProps) {
  const { planId, edits, onOpenDefaults, onAdd } = props
  const { t } = useTranslation()
  const store = taskDraftOf(planId)
  const draft = useStore(store)
  // Spaces alone do not make a task, but a picture without a title does. It then gets the title
  // for untitled tasks.
  const isEmpty = !draft.title.trim() && draft.images.length === 0

  const add = async () => {
    if (isEmpty) return
    // The next one can be written at once.
    store.set(emptyTask)
    // Made here and not by the plan, so that the parent can know the line before it arrives. The
    // time is written in base 36: 1000 would give "u-rs".
    const id = `u-${Date.now().toString(36)}`
    const { images } = draft
    onAdd(id)
    try {
      // The defaults are read at this moment, so a choice made in the dialog counts for the very
      // next task.
      await edits.addItem({
        id,
        title: draft.title.trim() || t('planPanel.untitledTask'),
        ...taskDefaults.getState(),
        ...(images.length > 0 && { images: [...images] }),
      })
    } catch (error) {
      // This is still the draft from before the store was emptied, with its title untrimmed and
      // its pictures.
      returnTask(planId, draft)
      pushToast({ title: t('planPanel.notAdded'), description: formatError(error) })
    }
  }

  const attach = async (files: readonly File[]) => {
    const read = await readImages(files)
    // The state is read after the files, not before: what was typed while they were loading would
    // otherwise be overwritten by an older draft.
    const { images, refusal } = addImages(store.getState().images, read)
    store.set({ ...store.getState(), images })
    // A refusal does not undo the step above, which has already stored the pictures that addImages
    // returned.
    if (refusal) pushToast({ title: t(refusal.key, { ...refusal }) })
  }

  const handleKey = (event: KeyboardEvent) => {
    // Shift with Enter starts a new line, and an Enter that confirms the choice of an input method
    // belongs to that method.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
    event.preventDefault()
    // A key held down is swallowed without adding, so it makes neither further tasks nor line
    // breaks.
    if (!event.repeat) void add()
  }

  return (
    <div className="border-t border-border pt-2 pr-2 pl-3 pb-[max(8px,env(safe-area-inset-bottom))]">
      {draft.images.length > 0 && (
        <ImageStrip
          images={draft.images}
          onRemove={(index) => store.set({ ...draft, images: draft.images.toSpliced(index, 1) })}
        />
      )}
      <div className="flex items-end gap-1">
        <Textarea
          ref={draft.takesFocus ? takeFocus : undefined}
          onFocus={() => draft.takesFocus && store.set({ ...draft, takesFocus: false })}
          data-global-shortcuts
          aria-label={t('planPanel.newTask')}
          placeholder={t('planPanel.placeholder')}
          className="pointer-coarse:py-2.5"
          minRows={1}
          maxRows={8}
          enterKeyHint="done"
          value={draft.title}
          onChange={({ target }) => store.set({ ...draft, title: target.value })}
          onKeyDown={handleKey}
          onPaste={(event) => {
            const files = findPastedImages(event.clipboardData)
            // Text alone is pasted by the browser. With pictures, that has to be stopped here,
            // before the reading starts, because afterwards it is too late.
            if (files.length === 0) return
            event.preventDefault()
            void attach(files)
          }}
        />
        <IconButton icon={Settings2} label={t('taskDefaults.title')} onClick={onOpenDefaults} />
        <IconButton
          icon={Plus}
          label={t('planPanel.add')}
          variant="secondary"
          disabled={isEmpty}
          // The field keeps the focus, and a phone its keyboard.
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => void add()}
        />
      </div>
    </div>
  )
})
