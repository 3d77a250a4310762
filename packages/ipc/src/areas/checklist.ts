/*
 * Declares the requests that read and change a project's checklists, with what each takes and
 * answers. The input schemas grow from one another, so a call on a category or a task also names
 * its checklist and project. Changes to a checklist, its categories or the order of its tasks
 * answer with the whole checklist, changes to a single task with that task alone, and a deletion
 * with neither. The augmentation at the end adds the channels and their event to the shared
 * contract.
 */
import { z } from 'zod'
import { CHECKLIST_STATUSES } from '../constants/checklist.ts'
import { channel, type ChannelArea } from '../contract.ts'
import type { ProjectResult } from './project.ts'

const text = z.string()
const id = text.min(1)
/**
 * Trims before it measures: " Plan " becomes "Plan", while a title of blanks is empty by then and
 * refused. With the steps swapped, blanks would pass.
 */
const title = text.trim().min(1)
/** A day of the calendar, whatever the time zone: YYYY-MM-DD. */
const day = z.iso.date().nullable()

export type ChecklistStatus = (typeof CHECKLIST_STATUSES)[number]

/** What people and agents write into a task. */
const ItemContentSchema = z.object({
  title,
  status: z.enum(CHECKLIST_STATUSES),
  startDate: day,
  dueDate: day,
  endDate: day,
  detail: text,
  comments: text,
})

/**
 * What is added here stays out of `ItemContentSchema`, from which the inputs for creating and
 * updating take their fields. An update that sends `categoryId` is therefore refused; a task
 * changes its category through `checklist:reorderItems`.
 */
export const ChecklistItemSchema = ItemContentSchema.extend({
  id,
  checklistId: id,
  /** Null outside of all categories. */
  categoryId: id.nullable(),
  orderHint: z.int(),
  /** Whoever changes the task names the version that they have seen. */
  version: z.int(),
  /** ISO 8601. */
  updatedAt: text,
  updatedBy: text.nullable(),
})
export type ChecklistItem = z.infer<typeof ChecklistItemSchema>

const CategorySchema = z.object({ id, checklistId: id, title: text, orderHint: z.int() })
export type ChecklistCategory = z.infer<typeof CategorySchema>

export const ChecklistDetailSchema = z.object({
  id,
  projectId: id,
  title: text,
  orderHint: z.int(),
  createdAt: text,
  updatedAt: text,
  /** In their order, as `items`. */
  categories: z.array(CategorySchema),
  items: z.array(ChecklistItemSchema),
})
export type ChecklistDetail = z.infer<typeof ChecklistDetailSchema>

export const ChecklistSummarySchema = z.object({ id, title: text, doneCount: z.int(), totalCount: z.int() })
export type ChecklistSummary = z.infer<typeof ChecklistSummarySchema>

/**
 * Strict, and `extend` keeps it so: an unknown key is refused, not dropped, in the inputs built
 * from this one.
 */
const ProjectInput = z.strictObject({ projectId: id })
const ChecklistInput = ProjectInput.extend({ checklistId: id })
const CategoryInput = ChecklistInput.extend({ categoryId: id })
const ItemInput = ChecklistInput.extend({ itemId: id })

const reading = { permission: 'local', remote: '*' } as const
const writing = { permission: 'project:refine', remote: '*' } as const

type OneChecklist = ProjectResult<{ checklist: ChecklistDetail }>
type OneItem = ProjectResult<{ item: ChecklistItem }>

/**
 * In `checklist:createItem` the `title` after the spread replaces the optional one from
 * `partial()`, so the order of the keys keeps it required. In `checklist:updateItem` a date may be
 * left out or be null, and the two stay distinct.
 */
export const checklistChannels = {
  'checklist:list': channel(reading, ProjectInput).answers<ProjectResult<{ checklists: ChecklistSummary[] }>>(),
  'checklist:get': channel(reading, ChecklistInput).answers<OneChecklist>(),
  'checklist:create': channel(writing, ProjectInput.extend({ title })).answers<OneChecklist>(),
  'checklist:rename': channel(writing, ChecklistInput.extend({ title })).answers<OneChecklist>(),
  /** Deletes it with all that it holds. */
  'checklist:delete': channel({ permission: 'project:archive', remote: '*' }, ChecklistInput).answers<ProjectResult>(),
  'checklist:createCategory': channel(writing, ChecklistInput.extend({ title })).answers<OneChecklist>(),
  'checklist:renameCategory': channel(writing, CategoryInput.extend({ title })).answers<OneChecklist>(),
  'checklist:hideCategory': channel(writing, CategoryInput).answers<OneChecklist>(),
  'checklist:reorderCategories': channel(
    writing,
    ChecklistInput.extend({ categoryIds: z.array(id) }),
  ).answers<OneChecklist>(),
  'checklist:createItem': channel(
    writing,
    ChecklistInput.extend({ ...ItemContentSchema.partial().shape, title, categoryId: id.nullable() }),
  ).answers<OneItem>(),
  /** Changes what it names. */
  'checklist:updateItem': channel(
    writing,
    ItemInput.extend({ expectedVersion: z.int(), ...ItemContentSchema.partial().shape }),
  ).answers<OneItem>(),
  'checklist:hideItem': channel(writing, ItemInput).answers<OneItem>(),
  /** Where each task stands, and in which category. */
  'checklist:reorderItems': channel(
    writing,
    ChecklistInput.extend({ items: z.array(z.strictObject({ itemId: id, categoryId: id.nullable() })) }),
  ).answers<OneChecklist>(),
} satisfies ChannelArea<'checklist'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof checklistChannels> {}
  interface EventPayloads {
    /** A checklist has changed, or is gone. */
    'checklists-updated': { projectId: string; checklistId: string }
  }
}
