import { Store, storePerKey } from '../../store/index.ts'

/** A task that is being written. */
export interface TaskDraft {
  title: string
  /** Data addresses. */
  images: readonly string[]
  /** The person has just made the plan, and goes on here. */
  takesFocus?: boolean
}

export const emptyTask: TaskDraft = { title: '', images: [] }

/** The new task that the person writes for a plan. It stays while they look at something else. */
export const taskDraftOf = storePerKey(() => new Store(emptyTask))

/** Puts a task that was not added before what was written since then. */
export function returnTask(planId: string, { title, images }: TaskDraft): void {
  const draft = taskDraftOf(planId)
  const current = draft.getState()
  draft.set({
    title: [title, current.title].filter(Boolean).join('\n'),
    images: [...images, ...current.images],
  })
}
