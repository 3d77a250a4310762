import { useId } from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { InlineError, Input, takeFocus, useAttempt } from '../ui/index.ts'
import type { Checklist } from './checklist.ts'

interface QuickAddProps {
  checklist: Checklist
  groupName: string
  /** The id of the button that has opened it, which has the focus again afterwards. */
  openerId: string
}

/** Adds one task after the other: writing and Enter, again and again. */
export function QuickAdd({ checklist, groupName, openerId }: QuickAddProps) {
  const { t } = useTranslation()
  const hintId = useId()
  const task = useStore(checklist.newTask)
  const { isBusy, error, attempt } = useAttempt()
  if (!task) return null

  const close = () => {
    flushSync(() => checklist.newTask.set(undefined))
    document.getElementById(openerId)?.focus()
  }
  const add = async () => {
    const title = task.title.trim()
    if (!title) return
    await attempt(async () => {
      await checklist.createItem(title, task.categoryId)
      if (checklist.newTask.getState() === task) checklist.newTask.set({ ...task, title: '' })
    })
  }
  return (
    <div className="py-1 pr-2 pl-10 pointer-coarse:pl-2">
      <Input
        ref={task.takesFocus ? takeFocus : undefined}
        onFocus={() => task.takesFocus && checklist.newTask.set({ ...task, takesFocus: false })}
        aria-label={t('checklists.newTaskIn', { group: groupName })}
        aria-describedby={hintId}
        placeholder={t('checklists.taskName')}
        // In a narrow window the panel lies in a sheet, which Escape would close.
        data-global-shortcuts-disabled
        readOnly={isBusy}
        value={task.title}
        onChange={(event) => checklist.newTask.set({ ...task, title: event.target.value })}
        onKeyDown={(event) => {
          if (event.key === 'Enter' && !event.nativeEvent.isComposing) void add()
          if (event.key === 'Escape') close()
        }}
      />
      <span id={hintId} hidden>
        {t('checklists.addWithEnter')}
      </span>
      {error && <InlineError className="mt-1">{error}</InlineError>}
    </div>
  )
}
