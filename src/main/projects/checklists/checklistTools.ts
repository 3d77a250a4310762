/*
 * Turns the checklist methods of the project service into tools for an agent, bound to one
 * project. The input schemas come from the IPC channels without their projectId, which is added
 * from the closure when a tool runs. A call passes through define, which throws on a refusal and
 * hands back the plain result otherwise. Changes that succeed are announced before the result
 * returns, so that open interfaces can follow.
 */
import { type AgentTool, createTool, type ToolDeclaration } from '@loomdesk/engine-shared'
import { checklistChannels as channels } from '@loomdesk/ipc/areas/checklist'
import type { ProjectFailure, ProjectResult } from '@loomdesk/ipc/areas/project'
import { z } from 'zod'
import type { ProjectService } from '../projectService.ts'

interface Needs {
  service: ProjectService
  projectId: string
  announce(checklist: { projectId: string; checklistId: string }): void
}

/**
 * Added to the description of each tool here, so that the model knows that other people see what
 * it does.
 */
const NOTICE = 'Everybody in the project sees and edits its checklists.'

/**
 * Reads may run side by side. The declaration for writes below does not claim this.
 */
const reading: ToolDeclaration = { owner: 'application', effects: ['read'], targets: () => [], parallel: true }
const writing: ToolDeclaration = { owner: 'application', effects: ['write'], targets: () => [] }

/**
 * Taken out of the channel schemas, so the model is never asked for a project. The calls below
 * also put projectId last in the object, where it wins over a value of the same name in the input.
 */
const ofProject = { projectId: true } as const

// Models send null for whatever they leave out, so it cannot stand for "none".
const day = z
  .union([z.iso.date(), z.literal('')])
  .optional()
  .describe('YYYY-MM-DD, or "" for none.')
/**
 * These replace the date fields of the channel schemas, so that an empty string passes validation.
 * The function readDays translates it before the service sees it.
 */
const days = { startDate: day, dueDate: day, endDate: day }
const ItemInput = channels['checklist:createItem'].input
  .omit(ofProject)
  .extend({ ...days, categoryId: z.string().optional().describe('The group that it belongs to, if any.') })
const ItemUpdateInput = channels['checklist:updateItem'].input.omit(ofProject).extend(days)

/** The tools with which an agent works on the checklists of one project. */
export function createChecklistTools({ service, projectId, announce }: Needs): AgentTool[] {
  /** Defines a tool that changes an existing checklist, and tells interfaces. */
  function defineChange<Schema extends z.ZodObject & z.ZodType<{ checklistId: string }>, Success extends object>(
    name: string,
    description: string,
    inputSchema: Schema,
    change: (input: z.output<Schema>) => Promise<ProjectResult<Success>>,
  ): AgentTool {
    // A refused change is not announced, since nothing is different for those who look at the
    // checklist.
    return define(name, description, inputSchema, writing, async (input) => {
      const answer = await change(input)
      if (answer.ok) announce({ projectId, checklistId: input.checklistId })
      return answer
    })
  }

  return [
    define(
      'checklist_list',
      'List the checklists of the project, with how far each one is.',
      z.object({}),
      reading,
      () => service.listChecklists({ projectId }),
    ),
    define(
      'checklist_read',
      'Read a checklist of the project with its groups and tasks.',
      channels['checklist:get'].input.omit(ofProject),
      reading,
      (input) => service.getChecklist({ ...input, projectId }),
    ),
    define(
      'checklist_create',
      'Add an empty checklist to the project.',
      channels['checklist:create'].input.omit(ofProject),
      writing,
      async (input) => {
        // This one cannot use defineChange, which takes the checklistId from the input: here the
        // id exists only in the service's answer.
        const answer = await service.createChecklist({ ...input, projectId })
        if (answer.ok) announce({ projectId, checklistId: answer.checklist.id })
        return answer
      },
    ),
    defineChange(
      'checklist_create_category',
      'Add a group for tasks to a checklist.',
      channels['checklist:createCategory'].input.omit(ofProject),
      (input) => service.createChecklistCategory({ ...input, projectId }),
    ),
    defineChange('checklist_create_item', 'Add a task to a checklist.', ItemInput, ({ categoryId, ...input }) =>
      service.createChecklistItem({ ...readDays(input), categoryId: categoryId || null, projectId }),
    ),
    defineChange(
      'checklist_update_item',
      'Change a task of a checklist. Name only what changes, and the version of the task that you have read.',
      ItemUpdateInput,
      (input) => service.updateChecklistItem({ ...readDays(input), projectId }),
    ),
    defineChange(
      'checklist_hide_item',
      'Take a task out of a checklist. To say that it is not wanted any more, give it the status "discarded" instead.',
      channels['checklist:hideItem'].input.omit(ofProject),
      (input) => service.hideChecklistItem({ ...input, projectId }),
    ),
  ]
}

/**
 * Builds a tool from a function that answers with a ProjectResult. The two halves of that result
 * part here: a failure becomes a thrown error with a text for the model, and a success loses its
 * "ok" flag and is returned.
 */
function define<Schema extends z.ZodObject, Success extends object>(
  name: string,
  description: string,
  inputSchema: Schema,
  declaration: ToolDeclaration,
  run: (input: z.output<Schema>) => Promise<ProjectResult<Success>>,
): AgentTool {
  return createTool({
    name,
    description: `${description} ${NOTICE}`,
    inputSchema,
    declaration,
    maxRetries: 0,
    async execute(input) {
      const answer = await run(input)
      // The model reads this message, so it names the failure and, where that helps, the next
      // step.
      if (!answer.ok) throw new Error(describeFailure(answer.error))
      const { ok: _, ...result } = answer
      return result
    },
  })
}

/**
 * Keeps apart a date that is not mentioned and one that is to be cleared. With dueDate
 * "2027-01-31" and endDate "", the result has that dueDate and an endDate of null, and no
 * startDate key at all, so an update leaves the start date alone.
 */
function readDays<Input extends { startDate?: string; dueDate?: string; endDate?: string }>(input: Input) {
  const { startDate, dueDate, endDate, ...others } = input
  return {
    ...others,
    ...(startDate !== undefined && { startDate: startDate || null }),
    ...(dueDate !== undefined && { dueDate: dueDate || null }),
    ...(endDate !== undefined && { endDate: endDate || null }),
  }
}

function describeFailure(failure: ProjectFailure): string {
  const refusal = `The project's checklists answered "${failure}".`
  // An update carries the version that the agent has read. Trying again with the same version
  // would fail again, hence the advice to read first.
  if (failure === 'checklist_item_conflict') {
    return `${refusal} Somebody has changed the task meanwhile: read the checklist again.`
  }
  // Here a retry cannot help, and the text says so to keep the agent from looping.
  return failure === 'not_deployed' ? `${refusal} The account service has to be updated: do not try again.` : refusal
}
