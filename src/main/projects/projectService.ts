import { isRecord } from '@loomdesk/engine-shared'
import { type ChannelRequest, localizedError } from '@loomdesk/ipc'
import { ChecklistDetailSchema, ChecklistItemSchema, ChecklistSummarySchema } from '@loomdesk/ipc/areas/checklist'
import {
  type Project,
  ProjectAttachmentSchema,
  ProjectContributionSchema,
  type ProjectFailure,
  ProjectPlanAttemptSchema,
  ProjectPlanSchema,
  ProjectPlanTaskSchema,
  type ProjectResult,
  ProjectSchema,
  ProjectSummarySchema,
} from '@loomdesk/ipc/areas/project'
import type * as requests from '@loomdesk/ipc/areas/projectRequests'
import { z } from 'zod'
import type { AskAccountsService } from '../account/index.ts'

/** What the service's answers hold, by the name of the member, and how messages call it. */
const members = {
  project: { schema: ProjectSchema, label: 'el proyecto' },
  projects: { schema: z.array(ProjectSummarySchema), label: 'la lista de proyectos' },
  contributions: { schema: z.array(ProjectContributionSchema), label: 'la lista de aportaciones' },
  attachments: { schema: z.array(ProjectAttachmentSchema), label: 'la lista de adjuntos' },
  plan: { schema: ProjectPlanSchema, label: 'el plan' },
  plans: { schema: z.array(ProjectPlanSchema), label: 'la lista de planes' },
  task: { schema: ProjectPlanTaskSchema, label: 'la tarea del plan' },
  tasks: { schema: z.array(ProjectPlanTaskSchema), label: 'la lista de tareas del plan' },
  attempt: { schema: ProjectPlanAttemptSchema, label: 'el intento del plan' },
  attempts: { schema: z.array(ProjectPlanAttemptSchema), label: 'la lista de intentos del plan' },
  checklist: { schema: ChecklistDetailSchema, label: 'la lista de comprobación' },
  checklists: { schema: z.array(ChecklistSummarySchema), label: 'las listas de comprobación' },
  item: { schema: ChecklistItemSchema, label: 'la tarea de la lista de comprobación' },
}
type Members = typeof members
type Answer<Name extends keyof Members> = ProjectResult<{ [Key in Name]: z.output<Members[Name]['schema']> }>

type Request<Name extends keyof typeof requests> = z.input<(typeof requests)[Name]>

interface PlanCreation {
  projectId: string
  title: string
  description?: string | undefined
  /** The plan gets the id of the session that it comes from. */
  sessionId?: string | undefined
}

interface Needs {
  ask: AskAccountsService
  resolveAccountId?(): string | undefined
}

export type ProjectService = ReturnType<typeof createProjectService>

/**
 * The projects that the account service keeps for the organizations of the signed-in person. A refusal is an answer. What
 * cannot be read throws: it would look like an empty list.
 */
export function createProjectService({ ask, resolveAccountId }: Needs) {
  const reading = new Map<string, Promise<ProjectResult<{ project: Project }>>>()

  async function send(method: 'GET' | 'POST', path: string, body?: object): Promise<ProjectResult<{ data: unknown }>> {
    const answer = await ask(method, `/project${path}`, body)
    return answer.ok ? { ok: true, data: answer.data } : { ok: false, error: mapProjectFailure(answer) }
  }

  async function get<Name extends keyof Members>(name: Name, path: string, query: Record<string, string>) {
    return read(name, await send('GET', `${path}?${new URLSearchParams(query).toString()}`))
  }

  async function post<Name extends keyof Members>(name: Name, path: string, body: object) {
    return read(name, await send('POST', path, body))
  }

  /** Sends a change whose answer matters only when it is a refusal. */
  async function order(path: string, body: object): Promise<ProjectResult> {
    const answer = await send('POST', path, body)
    return answer.ok ? { ok: true } : answer
  }

  const listPlans = (projectId: string) => get('plans', '/plans', { projectId })

  const createPlanRecord = ({ projectId, title, description, sessionId }: PlanCreation) =>
    post('plan', '/plan', { projectId, title, description, id: sessionId } satisfies Request<'PlanCreationRequest'>)

  return {
    create: (input: ChannelRequest<'project:create'>) => post('project', '', input),
    list: (organizationId: string) => get('projects', '/list', { organizationId }),
    /** What one account asks of the same project at the same time is one request. */
    get(projectId: string): Promise<ProjectResult<{ project: Project }>> {
      const key = JSON.stringify([resolveAccountId?.(), projectId])
      const pending = reading.get(key)
      if (pending) return pending
      const asked = get('project', '/get', { projectId }).finally(() => reading.delete(key))
      reading.set(key, asked)
      return asked
    },
    update: (input: ChannelRequest<'project:update'>) => post('project', '/update', input),
    close: (input: ChannelRequest<'project:close'>) => post('project', '/close', input),
    reopen: (projectId: string) => post('project', '/reopen', { projectId }),
    delete: (projectId: string) => order('/delete', { projectId }),

    contributions: (projectId: string) => get('contributions', '/contributions', { projectId }),
    contribute: (input: Request<'ContributionRequest'>) => post('contributions', '/contribute', input),
    attachments: (projectId: string) => get('attachments', '/attachments', { projectId }),
    addAttachment: (input: Request<'AttachmentRequest'>) => post('attachments', '/attachment', input),
    removeAttachment: (input: Request<'AttachmentRemovalRequest'>) => post('attachments', '/attachment/remove', input),

    plans: listPlans,
    createPlanRecord,
    /** Answers all plans, so that the new one shows among the others. */
    async createPlan(input: PlanCreation) {
      const created = await createPlanRecord(input)
      return created.ok ? listPlans(input.projectId) : created
    },
    updatePlan: (input: Request<'PlanUpdateRequest'>) => post('plan', '/plan/update', input),
    deletePlan: (input: Request<'PlanRequest'>) => post('plans', '/plan/delete', input),

    /** Keeps the plan for this account for the next half hour, or refuses with "reserved". */
    reservePlan: (input: Request<'PlanRequest'>) => post('plan', '/plan/reserve', input),
    releasePlan: (input: Request<'PlanRequest'>) => post('plan', '/plan/release', input),
    /** Frees the plan, with a word for whoever goes on with it. */
    handOverPlan: (input: Request<'PlanHandOverRequest'>) => post('plan', '/plan/hand-over', input),
    /** Says up to which commit the plan's work is published. */
    recordPush: (input: Request<'PlanPushRequest'>) => post('plan', '/plan/push', input),

    planTasks: ({ projectId, planId }: Request<'PlanRequest'>) => get('tasks', '/plan/tasks', { projectId, planId }),
    /** The task keeps the id that it is given, so the same call can be repeated after a failure. */
    createPlanTask: (input: Request<'TaskCreationRequest'>) => post('task', '/plan/task', input),
    updatePlanTask: (input: Request<'TaskUpdateRequest'>) => post('task', '/plan/task/update', input),
    /** Succeeds for a task that is gone already. */
    deletePlanTask: (input: Request<'TaskRequest'>) => order('/plan/task/delete', input),
    reorderPlanTasks: (input: Request<'TaskOrderRequest'>) => post('tasks', '/plan/tasks/reorder', input),

    planAttempts: ({ projectId, planId }: Request<'PlanRequest'>) =>
      get('attempts', '/plan/attempts', { projectId, planId }),
    /** The first one takes the plan out of its refinement. Answers the same one again while the session goes on with it. */
    startPlanAttempt: (input: Request<'AttemptStartRequest'>) => post('attempt', '/plan/attempt/start', input),
    finishPlanAttempt: (input: Request<'AttemptFinishRequest'>) => post('attempt', '/plan/attempt/finish', input),

    listChecklists: ({ projectId }: ChannelRequest<'checklist:list'>) =>
      get('checklists', '/checklists', { projectId }),
    getChecklist: ({ projectId, checklistId }: ChannelRequest<'checklist:get'>) =>
      get('checklist', '/checklist', { projectId, checklistId }),
    createChecklist: (input: ChannelRequest<'checklist:create'>) => post('checklist', '/checklist/create', input),
    renameChecklist: (input: ChannelRequest<'checklist:rename'>) => post('checklist', '/checklist/rename', input),
    /** Deletes a checklist with all that it holds, for good. */
    deleteChecklist: (input: ChannelRequest<'checklist:delete'>) => order('/checklist/delete', input),
    createChecklistCategory: (input: ChannelRequest<'checklist:createCategory'>) =>
      post('checklist', '/checklist/category/create', input),
    renameChecklistCategory: (input: ChannelRequest<'checklist:renameCategory'>) =>
      post('checklist', '/checklist/category/rename', input),
    hideChecklistCategory: (input: ChannelRequest<'checklist:hideCategory'>) =>
      post('checklist', '/checklist/category/hide', input),
    reorderChecklistCategories: (input: ChannelRequest<'checklist:reorderCategories'>) =>
      post('checklist', '/checklist/categories/reorder', input),
    createChecklistItem: (input: ChannelRequest<'checklist:createItem'>) =>
      post('item', '/checklist/item/create', input),
    updateChecklistItem: (input: ChannelRequest<'checklist:updateItem'>) =>
      post('item', '/checklist/item/update', input),
    hideChecklistItem: (input: ChannelRequest<'checklist:hideItem'>) => post('item', '/checklist/item/hide', input),
    reorderChecklistItems: (input: ChannelRequest<'checklist:reorderItems'>) =>
      post('checklist', '/checklist/items/reorder', input),
  }
}

function read<Name extends keyof Members>(name: Name, answer: ProjectResult<{ data: unknown }>): Answer<Name> {
  if (!answer.ok) return answer
  const { schema, label } = members[name]
  const value = isRecord(answer.data) ? answer.data[name] : undefined
  const isWhole = schema instanceof z.ZodArray ? Array.isArray(value) : isRecord(value)
  if (!isWhole) throw localizedError(`el servicio de cuentas no devolvió ${label}`, 'accountFailure.unreadable')
  return { ok: true, [name]: schema.parse(value) }
}

const conflicts: Partial<Record<string, ProjectFailure>> = {
  PLAN_RESERVED: 'reserved',
  ANALYSIS_OPEN: 'analysis_open',
  checklist_item_conflict: 'checklist_item_conflict',
}

/** What a refusal of the account service means. Without a status there was no answer at all. */
export function mapProjectFailure({ status, code }: { status: number | null; code: string | null }): ProjectFailure {
  switch (status) {
    case 429:
      return 'too_many_requests'
    case null:
      return 'offline'
    case 404:
      return code === null ? 'not_deployed' : 'not_found'
    case 409:
      return (code !== null && Object.hasOwn(conflicts, code) && conflicts[code]) || 'conflict'
    case 401:
      return 'session_invalid'
    case 403:
      return 'not_allowed'
    case 507:
      return 'disk_full'
    default:
      return 'server_error'
  }
}
