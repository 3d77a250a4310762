import { formatError } from '@loomdesk/engine-shared/browser'
import type { ChecklistItem } from '@loomdesk/ipc/areas/checklist'
import { i18n } from '../../i18n/index.ts'
import { pushToast, Store } from '../../store/index.ts'
import { readProjectAccessFailure } from '../projects/projectFailure.ts'
import type { Checklist } from './checklist.ts'

const FIELDS = ['title', 'status', 'startDate', 'dueDate', 'endDate', 'detail', 'comments'] as const
type TaskField = (typeof FIELDS)[number]
export type TaskDraft = Pick<ChecklistItem, TaskField>

export interface TaskEdit {
  /** The task as it was read, or as it was when the last conflict showed. */
  base: ChecklistItem
  draft: TaskDraft
  isSaving: boolean
  /** Why it could not be saved. */
  error: string | null
  /** What others have written meanwhile where the person has written, too. */
  theirs: Partial<TaskDraft>
}

/**
 * The one task of a checklist that is open. Closing it saves what was changed. What cannot be saved stays, whatever the
 * person looks at meanwhile.
 */
export class TaskEditor extends Store<TaskEdit | undefined> {
  readonly #checklist: Checklist
  #saving: Promise<boolean> = Promise.resolve(true)

  constructor(checklist: Checklist) {
    super(undefined)
    this.#checklist = checklist
  }

  readonly change = (draft: Partial<TaskDraft>): void => {
    const edit = this.getState()
    if (edit) this.set({ ...edit, draft: { ...edit.draft, ...draft } })
  }

  /** Opens a task, or closes the one that is open. */
  readonly toggle = async (item: ChecklistItem): Promise<void> => {
    const isOpen = this.getState()?.base.id === item.id
    if ((await this.close()) && !isOpen) {
      this.set({ base: item, draft: pickFields(item), isSaving: false, error: null, theirs: {} })
    }
  }

  /** Answers whether nothing is open any more. */
  readonly close = async (): Promise<boolean> => {
    const edit = this.getState()
    if (!edit) return true
    if (edit.isSaving) return false
    const { base, draft } = edit
    const title = draft.title.trim()
    const written = { ...draft, title }
    const changed = FIELDS.filter((field) => written[field] !== base[field])
    if (changed.length === 0) {
      this.set(undefined)
      return true
    }
    if (!title) {
      this.set({ ...edit, error: i18n.t('checklists.titleRequired') })
      return false
    }

    this.set({ ...edit, isSaving: true, error: null })
    // Only changed fields are sent, so that changes that others make to the rest stay.
    this.#saving = this.#save(edit, Object.fromEntries(changed.map((field) => [field, written[field]])))
    return this.#saving
  }

  /** Leaving the panel saves as well. What is refused is there again with its reason, and the person hears of it now. */
  async leave(): Promise<void> {
    await (this.getState()?.isSaving ? this.#saving : this.close())
    const edit = this.getState()
    if (edit?.error) {
      pushToast({ title: i18n.t('checklists.notSaved', { task: edit.base.title }), description: edit.error })
    }
  }

  /** Gives up what was written. */
  readonly discard = (): void => this.set(undefined)

  /** Changes a task in its line, and in its fields where they are open. */
  readonly setStatus = async (task: ChecklistItem, status: ChecklistItem['status']): Promise<void> => {
    await this.#checklist.setStatus(task, status)
    const edit = this.getState()
    if (edit?.base.id !== task.id) return
    const base = { ...edit.base, status }
    this.set({ ...edit, base, draft: followUntouched(edit, base) })
  }

  async #save({ base, draft }: TaskEdit, changes: Partial<TaskDraft>): Promise<boolean> {
    try {
      return this.#finish(draft, await this.#checklist.updateItem(base.id, base.version, changes))
    } catch (error) {
      await this.#keep(error)
      return false
    }
  }

  #finish(sent: TaskDraft, saved: ChecklistItem): boolean {
    const latest = this.getState()
    if (!latest) return true
    const { draft } = latest
    const isClosed = FIELDS.every((field) => draft[field] === sent[field] || draft[field] === saved[field])
    // Otherwise the person wrote on while it was saved.
    this.set(isClosed ? undefined : { ...latest, base: saved, isSaving: false, theirs: {} })
    return isClosed
  }

  async #keep(error: unknown): Promise<void> {
    if (readProjectAccessFailure(error) === 'checklist_item_conflict') await this.#checklist.reload()
    const edit = this.getState()
    if (!edit) return
    const latest = this.#checklist.current?.items.find(({ id }) => id === edit.base.id) ?? edit.base
    const theirs = FIELDS.filter(
      (field) =>
        latest[field] !== edit.base[field] &&
        edit.draft[field] !== edit.base[field] &&
        latest[field] !== edit.draft[field],
    )
    this.set({
      base: latest,
      draft: followUntouched(edit, latest),
      isSaving: false,
      error: formatError(error),
      theirs: { ...edit.theirs, ...Object.fromEntries(theirs.map((field) => [field, latest[field]])) },
    })
  }
}

const editors = new WeakMap<Checklist, TaskEditor>()

export function editorOf(checklist: Checklist): TaskEditor {
  const editor = editors.get(checklist) ?? new TaskEditor(checklist)
  editors.set(checklist, editor)
  return editor
}

function pickFields(item: ChecklistItem): TaskDraft {
  return Object.fromEntries(FIELDS.map((field) => [field, item[field]])) as TaskDraft
}

/** The draft on a newer task: fields that the person has not touched follow it. */
function followUntouched({ base, draft }: TaskEdit, latest: ChecklistItem): TaskDraft {
  const own = FIELDS.filter((field) => draft[field] !== base[field])
  return { ...pickFields(latest), ...Object.fromEntries(own.map((field) => [field, draft[field]])) }
}
