/*
 * Serves the checklists of a project: lists, categories and items, which are read, created,
 * renamed, reordered, hidden or deleted. Routes that name an existing checklist load it through
 * readChecklist first, which proves that it belongs to the project whose membership was checked;
 * the statements after it can then filter by id alone. Most changes end in finish, which stamps
 * the checklist and reads it again for the answer. As change runs the work in a transaction, a
 * refusal halfway leaves nothing stored, and what was read still holds when it is written.
 */
import { randomUUID } from 'node:crypto'
import { toFields } from '@loomdesk/engine-shared/db'
import {
  checklistChannels as channels,
  type ChecklistDetail,
  ChecklistDetailSchema,
  type ChecklistItem,
  ChecklistSummarySchema,
} from '@loomdesk/ipc/areas/checklist'
import { HttpRefusal, type Routes } from '../routing.ts'
import type { MemberRoutes } from './memberRoutes.ts'

interface ChecklistPlace {
  projectId: string
  checklistId: string
}

/** What is hidden stays in the database, but nobody is shown it any more. */
export function checklistRoutes({ db, now, read, change }: MemberRoutes): Routes {
  // Loads a checklist with its visible categories and items, or refuses with 404, also when the id
  // exists but in another project. The other helpers work on this result, so a hidden category or
  // item is treated as not found by them too.
  function readChecklist({ projectId, checklistId }: ChecklistPlace): ChecklistDetail {
    const checklist = db.prepare('SELECT * FROM checklists WHERE id = ? AND project_id = ?').get(checklistId, projectId)
    if (!checklist) throw new HttpRefusal(404, 'NOT_FOUND')
    // Equal order hints can occur, because hidden entries don't count when a new place is chosen;
    // rowid then keeps the order stable.
    const categories = db.prepare(
      `SELECT * FROM checklist_categories WHERE checklist_id = ? AND NOT hidden ORDER BY order_hint, rowid`,
    )
    const items = db.prepare(
      `SELECT * FROM checklist_items WHERE checklist_id = ? AND NOT hidden ORDER BY order_hint, rowid`,
    )
    return ChecklistDetailSchema.parse({
      ...toFields(checklist),
      categories: categories.all(checklistId).map(toFields),
      items: items.all(checklistId).map(toFields),
    })
  }

  /** Answers what the change has left. */
  function finish(place: ChecklistPlace): { checklist: ChecklistDetail } {
    // The stamp has to be written before the checklist is read, or the answer would carry the old
    // time.
    db.prepare('UPDATE checklists SET updated_at = ? WHERE id = ?').run(now(), place.checklistId)
    return { checklist: readChecklist(place) }
  }

  // Works only for an item that is still visible, since it is looked up in the checklist as read
  // after the change.
  function finishItem(place: ChecklistPlace, itemId: string): { item: ChecklistItem } {
    return { item: findItem(finish(place).checklist, itemId) }
  }

  // The summary query has its item conditions in ON, not in WHERE, so that a checklist without
  // countable items still gets a row. Its joined status is null there, which gives a total of 0,
  // and COALESCE turns the null sum into 0. Items with the statuses done, new and discarded count
  // as 1 of 2.
  return {
    'GET /project/checklists': read(channels['checklist:list'].input, ({ projectId }) => ({
      checklists: db
        .prepare(
          `SELECT checklists.id, checklists.title, COALESCE(SUM(status = 'done'), 0) AS doneCount, COUNT(status) AS totalCount
           FROM checklists LEFT JOIN checklist_items
           ON checklist_id = checklists.id AND NOT hidden AND status <> 'discarded'
           WHERE project_id = ? GROUP BY checklists.id ORDER BY checklists.order_hint, checklists.rowid`,
        )
        .all(projectId)
        .map((row) => ChecklistSummarySchema.parse(row)),
    })),

    'GET /project/checklist': read(channels['checklist:get'].input, (place) => ({
      checklist: readChecklist(place),
    })),

    'POST /project/checklist/create': change('project:refine', channels['checklist:create'].input, (input) => {
      const place = { projectId: input.projectId, checklistId: randomUUID() }
      // MAX without GROUP BY gives one row even when the project has no checklist, so the insert
      // always has a row to store: the first checklist gets place 0, and after the places 0, 1 and
      // 4 the next gets 5.
      db.prepare(
        `INSERT INTO checklists (id, project_id, title, order_hint, created_at, updated_at)
         SELECT ?1, ?2, ?3, COALESCE(MAX(order_hint) + 1, 0), ?4, ?4 FROM checklists WHERE project_id = ?2`,
      ).run(place.checklistId, place.projectId, input.title, now())
      return { checklist: readChecklist(place) }
    }),

    'POST /project/checklist/rename': change('project:refine', channels['checklist:rename'].input, (input) => {
      // Called for its refusal: the update below doesn't check the project itself.
      readChecklist(input)
      db.prepare('UPDATE checklists SET title = ? WHERE id = ?').run(input.title, input.checklistId)
      return finish(input)
    }),

    'POST /project/checklist/delete': change('project:archive', channels['checklist:delete'].input, (input) => {
      readChecklist(input)
      db.prepare('DELETE FROM checklists WHERE id = ?').run(input.checklistId)
    }),

    'POST /project/checklist/category/create': change(
      'project:refine',
      channels['checklist:createCategory'].input,
      (input) => {
        const { categories } = readChecklist(input)
        db.prepare('INSERT INTO checklist_categories (id, checklist_id, title, order_hint) VALUES (?, ?, ?, ?)').run(
          randomUUID(),
          input.checklistId,
          input.title,
          nextPlace(categories),
        )
        return finish(input)
      },
    ),

    'POST /project/checklist/category/rename': change(
      'project:refine',
      channels['checklist:renameCategory'].input,
      (input) => {
        requireCategory(readChecklist(input), input.categoryId)
        db.prepare('UPDATE checklist_categories SET title = ? WHERE id = ?').run(input.title, input.categoryId)
        return finish(input)
      },
    ),

    // Its tasks go with it.
    'POST /project/checklist/category/hide': change(
      'project:refine',
      channels['checklist:hideCategory'].input,
      (input) => {
        // A category of another checklist is refused here, as the updates below go by the category
        // id alone.
        requireCategory(readChecklist(input), input.categoryId)
        db.prepare('UPDATE checklist_categories SET hidden = 1 WHERE id = ?').run(input.categoryId)
        // Items are filtered by their own flag only. Without this update they would still be
        // shown, pointing to a category that is no longer in the answer.
        db.prepare('UPDATE checklist_items SET hidden = 1 WHERE category_id = ?').run(input.categoryId)
        return finish(input)
      },
    ),

    'POST /project/checklist/categories/reorder': change(
      'project:refine',
      channels['checklist:reorderCategories'].input,
      (input) => {
        const { categories } = readChecklist(input)
        const place = db.prepare('UPDATE checklist_categories SET order_hint = ? WHERE id = ?')
        // Writes the places anew from 0 without gaps. Hidden categories aren't among the entries
        // and keep their old hint.
        orderAll(categories, input.categoryIds).forEach(({ id }, index) => place.run(index, id))
        return finish(input)
      },
    ),

    'POST /project/checklist/item/create': change(
      'project:refine',
      channels['checklist:createItem'].input,
      (input, account) => {
        const checklist = readChecklist(input)
        requireCategory(checklist, input.categoryId)
        const id = randomUUID()
        const { categoryId, title, status = 'new', startDate, dueDate, endDate, detail = '', comments = '' } = input
        db.prepare(
          `INSERT INTO checklist_items (id, checklist_id, category_id, title, status, start_date, due_date, end_date, detail,
           comments, order_hint, updated_at, updated_by) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        ).run(
          id,
          checklist.id,
          categoryId,
          title,
          status,
          startDate ?? null,
          dueDate ?? null,
          endDate ?? null,
          detail,
          comments,
          nextPlace(checklist.items),
          now(),
          account.id,
        )
        return finishItem(input, id)
      },
    ),

    'POST /project/checklist/item/update': change(
      'project:refine',
      channels['checklist:updateItem'].input,
      (input, account) => {
        const { itemId, expectedVersion, ...changes } = input
        // The version guards against overwriting another edit: if two callers both read version 3,
        // the first update stores version 4 and the second, still expecting 3, gets a 409.
        const item = findItem(readChecklist(input), itemId)
        if (item.version !== expectedVersion) throw new HttpRefusal(409, 'checklist_item_conflict')
        // Fields that the caller left out keep their stored value. The spread also brings in the
        // ids from the input, but only the named columns are written.
        const { title, status, startDate, dueDate, endDate, detail, comments } = { ...item, ...changes }
        db.prepare(
          `UPDATE checklist_items SET title = ?, status = ?, start_date = ?, due_date = ?, end_date = ?, detail = ?,
           comments = ?, version = version + 1, updated_at = ?, updated_by = ? WHERE id = ?`,
        ).run(title, status, startDate, dueDate, endDate, detail, comments, now(), account.id, itemId)
        return finishItem(input, itemId)
      },
    ),

    'POST /project/checklist/item/hide': change(
      'project:refine',
      channels['checklist:hideItem'].input,
      (input, account) => {
        const item = findItem(readChecklist(input), input.itemId)
        // The new values are computed here because the item can't be read back once it is hidden.
        const [updatedAt, updatedBy, version] = [now(), account.id, item.version + 1]
        db.prepare(
          'UPDATE checklist_items SET hidden = 1, version = ?, updated_at = ?, updated_by = ? WHERE id = ?',
        ).run(version, updatedAt, updatedBy, item.id)
        // Needed for the stamp on the checklist only. finishItem would answer 404 here, since the
        // item is already gone from the visible ones.
        finish(input)
        return { item: { ...item, version, updatedAt, updatedBy } }
      },
    ),

    // A place is no content: whoever edits a task meanwhile has no conflict.
    'POST /project/checklist/items/reorder': change(
      'project:refine',
      channels['checklist:reorderItems'].input,
      (input) => {
        const checklist = readChecklist(input)
        // If an item is named twice, the map keeps its first position but its last category.
        const categories = new Map(input.items.map(({ itemId, categoryId }) => [itemId, categoryId]))
        for (const categoryId of categories.values()) requireCategory(checklist, categoryId)
        const place = db.prepare('UPDATE checklist_items SET order_hint = ?, category_id = ? WHERE id = ?')
        orderAll(checklist.items, [...categories.keys()]).forEach((item, index) => {
          // Undefined means that the caller didn't name the item, so it stays in its category.
          // Null is a real choice, which moves it out of all categories, so a plain ?? would lose
          // it.
          const categoryId = categories.get(item.id)
          place.run(index, categoryId === undefined ? item.categoryId : categoryId, item.id)
        })
        return finish(input)
      },
    ),
  }
}

function findItem({ items }: ChecklistDetail, itemId: string): ChecklistItem {
  const item = items.find(({ id }) => id === itemId)
  if (!item) throw new HttpRefusal(404, 'NOT_FOUND')
  return item
}

/** Null stands for the tasks outside of all categories. */
function requireCategory({ categories }: ChecklistDetail, categoryId: string | null): void {
  if (categoryId !== null && !categories.some(({ id }) => id === categoryId)) throw new HttpRefusal(404, 'NOT_FOUND')
}

/**
 * Expects the entries in ascending order, as readChecklist returns them, because only the last one
 * is looked at. An empty list gives -1 + 1 = 0.
 */
function nextPlace(placed: readonly { orderHint: number }[]): number {
  return (placed.at(-1)?.orderHint ?? -1) + 1
}

/** Puts the entries in the order of the ids. Entries that the caller does not know, such as new ones, come last. */
function orderAll<Entry extends { id: string }>(entries: readonly Entry[], ids: readonly string[]): Entry[] {
  const places = new Map(ids.map((id, index) => [id, index]))
  // Two unknown entries give Infinity - Infinity, which is NaN; || 0 makes them equal, and the
  // stable sort leaves them in their previous order. The entries a, b, c, d with the ids c, a
  // become c, a, b, d.
  return entries.toSorted((a, b) => (places.get(a.id) ?? Infinity) - (places.get(b.id) ?? Infinity) || 0)
}
