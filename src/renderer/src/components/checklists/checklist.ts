import type { ChannelInput } from '@loomdesk/ipc'
import type { ChecklistDetail, ChecklistItem } from '@loomdesk/ipc/areas/checklist'
import type { ProjectResult } from '@loomdesk/ipc/areas/project'
import { useMemo } from 'react'
import { invoke, onEvent } from '../../ipc/index.ts'
import { Store, storePerKey, useStore } from '../../store/index.ts'
import { keepKnownItems } from '../plans/keepKnownItems.ts'
import { expectProjectResult } from '../projects/projectFailure.ts'
import { ProjectReading, useProjectReading } from '../projects/projectReading.ts'
import type { TaskPlace } from './taskOrder.ts'

export type TaskChanges = Omit<
  ChannelInput<'checklist:updateItem'>,
  'projectId' | 'checklistId' | 'itemId' | 'expectedVersion'
>

interface NewTask {
  categoryId: string | null
  title: string
  /** The person has just asked for it. The focus follows them, not what was left open. */
  takesFocus?: boolean
}

type Change = (checklist: ChecklistDetail) => ChecklistDetail

/**
 * A checklist, the same for everybody who shows it. Each operation fails with the reason. What needs no answer to be seen
 * is seen at once, and taken back when it is refused.
 */
export class Checklist extends ProjectReading<ChecklistDetail> {
  readonly projectId: string
  readonly #place: { projectId: string; checklistId: string }
  /** What has been done, but not saved yet. */
  readonly unsaved = new Store<readonly Change[]>([])
  /** The task that the person is about to add. It stays while they look at something else. */
  readonly newTask = new Store<NewTask | undefined>(undefined)
  #lastSaving: Promise<unknown> = Promise.resolve()
  /** Which version has come of which by a change of the person, by the task's id and the earlier one. */
  readonly #ownVersions = new Map<string, number>()

  constructor(projectId: string, checklistId: string) {
    const place = { projectId, checklistId }
    super({
      read: async () => this.#keepKnown((await expectProjectResult(invoke('checklist:get', place))).checklist),
      follow: (onChange) =>
        onEvent((event) => {
          if (event.kind === 'checklists-updated' && event.payload.checklistId === checklistId) onChange()
        }),
    })
    this.#place = place
    this.projectId = projectId
  }

  readonly rename = (title: string) => this.#take(invoke('checklist:rename', { ...this.#place, title }))

  readonly remove = () => expectProjectResult(invoke('checklist:delete', this.#place))

  readonly createCategory = (title: string) => this.#take(invoke('checklist:createCategory', { ...this.#place, title }))

  readonly renameCategory = (categoryId: string, title: string) =>
    this.#take(invoke('checklist:renameCategory', { ...this.#place, categoryId, title }))

  readonly hideCategory = (categoryId: string) =>
    this.#take(invoke('checklist:hideCategory', { ...this.#place, categoryId }))

  reorderCategories(categoryIds: string[]): Promise<void> {
    const places = new Map(categoryIds.map((id, index) => [id, index]))
    const order: Change = (checklist) => ({
      ...checklist,
      categories: checklist.categories.toSorted((a, b) => (places.get(a.id) ?? 0) - (places.get(b.id) ?? 0)),
    })
    const save = () => this.#take(invoke('checklist:reorderCategories', { ...this.#place, categoryIds }))
    return this.#showWhile(order, this.#inTurn(save))
  }

  async createItem(title: string, categoryId: string | null): Promise<void> {
    this.#takeItem(await this.#askForItem(invoke('checklist:createItem', { ...this.#place, title, categoryId })))
  }

  /** Is refused when somebody else has changed the task since the person has seen that version. */
  updateItem(itemId: string, seenVersion: number, changes: TaskChanges): Promise<ChecklistItem> {
    return this.#inTurn(async () => {
      const expectedVersion = this.#followOwn(itemId, seenVersion)
      const item = await this.#askForItem(
        invoke('checklist:updateItem', { ...this.#place, itemId, expectedVersion, ...changes }),
      )
      if (item.version > expectedVersion) this.#ownVersions.set(`${itemId} ${expectedVersion}`, item.version)
      this.#takeItem(item)
      return item
    })
  }

  setStatus({ id, version }: ChecklistItem, status: ChecklistItem['status']): Promise<ChecklistItem> {
    const set: Change = (checklist) => ({
      ...checklist,
      items: checklist.items.map((item) => (item.id === id ? { ...item, status } : item)),
    })
    return this.#showWhile(set, this.updateItem(id, version, { status }))
  }

  async hideItem(itemId: string): Promise<void> {
    await expectProjectResult(invoke('checklist:hideItem', { ...this.#place, itemId }))
    if (this.current) this.take({ ...this.current, items: this.current.items.filter(({ id }) => id !== itemId) })
  }

  reorderItems(items: TaskPlace[]): Promise<void> {
    const order: Change = (checklist) => {
      const left = new Map(checklist.items.map((item) => [item.id, item]))
      const ordered = items.flatMap(({ itemId, categoryId }) => {
        const item = left.get(itemId)
        left.delete(itemId)
        return item ? [{ ...item, categoryId }] : []
      })
      // Other members may have added tasks meanwhile.
      return { ...checklist, items: [...ordered, ...left.values()] }
    }
    const save = () => this.#take(invoke('checklist:reorderItems', { ...this.#place, items }))
    return this.#showWhile(order, this.#inTurn(save))
  }

  async #take(answer: Promise<ProjectResult<{ checklist: ChecklistDetail }>>): Promise<void> {
    this.take(this.#keepKnown((await expectProjectResult(answer)).checklist))
  }

  #keepKnown(checklist: ChecklistDetail): ChecklistDetail {
    return { ...checklist, items: [...keepKnownItems(this.current?.items ?? [], checklist.items)] }
  }

  async #askForItem(answer: Promise<ProjectResult<{ item: ChecklistItem }>>): Promise<ChecklistItem> {
    return (await expectProjectResult(answer)).item
  }

  #takeItem(item: ChecklistItem): void {
    const checklist = this.current
    if (!checklist) return
    const isKnown = checklist.items.some(({ id }) => id === item.id)
    const items = isKnown
      ? checklist.items.map((other) => (other.id === item.id ? item : other))
      : [...checklist.items, item]
    this.take({ ...checklist, items })
  }

  /** The version to which the person's own changes have brought a task since then. */
  #followOwn(itemId: string, seenVersion: number): number {
    const next = this.#ownVersions.get(`${itemId} ${seenVersion}`)
    return next === undefined ? seenVersion : this.#followOwn(itemId, next)
  }

  /** Saves changes one after the other, since each builds on what the one before has left. */
  #inTurn<Answer>(save: () => Promise<Answer>): Promise<Answer> {
    const saving = this.#lastSaving.then(save)
    this.#lastSaving = saving.catch(() => {})
    return saving
  }

  async #showWhile<Answer>(change: Change, saving: Promise<Answer>): Promise<Answer> {
    this.unsaved.set([...this.unsaved.getState(), change])
    try {
      return await saving
    } finally {
      this.unsaved.set(this.unsaved.getState().filter((other) => other !== change))
    }
  }
}

const checklists = storePerKey((key) => {
  const [projectId, checklistId] = JSON.parse(key) as [string, string]
  return new Checklist(projectId, checklistId)
})

export const checklistOf = (projectId: string, checklistId: string): Checklist =>
  checklists(JSON.stringify([projectId, checklistId]))

/** The checklist as the person sees it, with the changes that are still being saved. */
export function useChecklist(checklist: Checklist) {
  const { value, ...state } = useProjectReading(checklist)
  const unsaved = useStore(checklist.unsaved)
  const shown = useMemo(() => value && unsaved.reduce((changed, change) => change(changed), value), [value, unsaved])
  return { checklist: shown, ...state }
}
