/*
 * Supplies tasks with default values and an in-memory service that answers the checklist channels.
 * A request that changes something is recorded, then either refused with the set failure or
 * applied to `checklist`, whose new state forms the answer. Objects are replaced and not mutated,
 * so an answer given earlier keeps its content.
 */
import type { ChecklistDetail, ChecklistItem } from '@loomdesk/ipc/areas/checklist'
import type { ProjectFailure, ProjectResult } from '@loomdesk/ipc/areas/project'
import type { ChannelAnswers } from '../../../../../test/support/bridge.ts'

const time = '2027-01-01T10:00:00.000Z'

/**
 * The title doubles as the id, so titles have to differ within one list. `fields` is spread last
 * and can override any default, the id included.
 */
export function taskOf(title: string, fields: Partial<ChecklistItem> = {}): ChecklistItem {
  return {
    id: title,
    checklistId: 'list',
    categoryId: null,
    title,
    status: 'new',
    startDate: null,
    dueDate: null,
    endDate: null,
    detail: '',
    comments: '',
    orderHint: 0,
    version: 1,
    updatedAt: time,
    updatedBy: null,
    ...fields,
  }
}

/** Plays the service for one checklist: it keeps what it is told, and refuses a change of an older version. */
export class PretendChecklist {
  checklist: ChecklistDetail
  /** The changes that it was asked for, with what they named. */
  readonly changes: object[] = []
  /** Its answer to everything, while it is set. */
  failure: ProjectFailure | undefined

  /**
   * Group titles serve as ids too: a task belongs to the group "Kitchen" when its `categoryId` is
   * 'Kitchen'.
   */
  constructor(items: ChecklistItem[], groups: string[] = []) {
    const categories = groups.map((title) => ({ id: title, checklistId: 'list', title, orderHint: 0 }))
    const dates = { createdAt: time, updatedAt: time }
    this.checklist = { id: 'list', projectId: 'project', title: 'Moving', orderHint: 0, ...dates, categories, items }
  }

  readonly answers: ChannelAnswers = {
    'checklist:get': () => this.#answer(() => this.#with({})),
    'checklist:rename': ({ title }) => this.#change({ title }, () => this.#with({ title })),
    'checklist:delete': () => this.#change({ deleted: true }, () => ({})),
    'checklist:createCategory': ({ title, checklistId }) =>
      this.#change({ title }, () =>
        this.#with({ categories: [...this.checklist.categories, { id: title, checklistId, title, orderHint: 0 }] }),
      ),
    'checklist:reorderCategories': ({ categoryIds }) =>
      this.#change({ categoryIds }, () =>
        this.#with({ categories: categoryIds.map((id) => this.checklist.categories.find((one) => one.id === id)!) }),
      ),
    'checklist:createItem': ({ title, categoryId }) =>
      this.#change({ title, categoryId }, () => {
        const item = taskOf(title, { categoryId })
        this.#with({ items: [...this.checklist.items, item] })
        return { item }
      }),
    'checklist:updateItem': ({
      projectId: _projectId,
      checklistId: _checklistId,
      itemId,
      expectedVersion,
      ...fields
    }) =>
      this.#change({ itemId, expectedVersion, ...fields }, () => {
        // With the task at version 3, a request that expects 3 is written and leaves version 4;
        // repeating the same request is then a conflict. A returned string counts as a failure.
        if (this.#find(itemId).version !== expectedVersion) return 'checklist_item_conflict'
        return { item: this.write(itemId, fields) }
      }),
    'checklist:hideItem': ({ itemId }) =>
      this.#change({ hidden: itemId }, () => {
        const item = this.#find(itemId)
        this.#with({ items: this.checklist.items.filter((other) => other !== item) })
        return { item }
      }),
    'checklist:reorderItems': ({ items }) =>
      this.#change({ items }, () =>
        this.#with({ items: items.map(({ itemId, categoryId }) => ({ ...this.#find(itemId), categoryId })) }),
      ),
  }

  /** As an agent changes a task, or somebody in another window. */
  write(id: string, fields: Partial<ChecklistItem>): ChecklistItem {
    // Changes the task directly, without an entry in `changes` and regardless of `failure`. The
    // version still rises by one, so a client that has seen only the earlier one runs into a
    // conflict.
    const item = this.#find(id)
    const written = { ...item, ...fields, version: item.version + 1 }
    // Compares by identity, which works because `item` was taken from this very array.
    this.#with({ items: this.checklist.items.map((other) => (other === item ? written : other)) })
    return written
  }

  /**
   * The id has to be in the list; the `!` hides the undefined that `find` gives otherwise.
   */
  #find(id: string): ChecklistItem {
    return this.checklist.items.find((item) => item.id === id)!
  }

  /**
   * Stores the merged checklist and returns it in the form of an answer. Callers that answer with
   * an item ignore this result.
   */
  #with(fields: Partial<ChecklistDetail>): { checklist: ChecklistDetail } {
    this.checklist = { ...this.checklist, ...fields }
    return { checklist: this.checklist }
  }

  #change<Success extends object>(change: object, work: () => Success | ProjectFailure): ProjectResult<Success> {
    // Recorded before the answer is worked out, so refused requests appear in `changes` as well.
    this.changes.push(change)
    return this.#answer(work)
  }

  #answer<Success extends object>(work: () => Success | ProjectFailure): ProjectResult<Success> {
    // While `failure` is set, `work` is not run at all, so a refused request leaves the checklist
    // as it was.
    const answer = this.failure ?? work()
    // Failures are strings and successes are objects, so the type alone decides between the two
    // forms of the result.
    return typeof answer === 'string' ? { ok: false, error: answer } : { ok: true, ...answer }
  }
}
