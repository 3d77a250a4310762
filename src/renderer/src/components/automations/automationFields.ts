import { DEFAULT_AUTOMATION_TOOLS, isRecord } from '@loomdesk/engine-shared/browser'
import type { AutomationDetails, AutomationTask } from '@loomdesk/ipc/areas/scheduler'
import { isEqual, isLike } from '../../store/index.ts'
import { createStep } from '../workflows/workflowFields.ts'

/** What a person writes of an automation. */
export interface AutomationFields {
  name: string
  description: string
  /** When it runs, in their words. */
  scheduleText: string
  /** In place of a time. Empty for one that runs by the clock. */
  eventType: string
  prompt: string
  /** Where there are some, they say what to do, and not the prompt. */
  tasks: readonly AutomationTask[]
  tools: readonly string[]
  /** Both are empty where nobody has chosen one. */
  model: { providerId: string; modelId: string }
}

/** The tools that the form offers. Those whose names say too little have a hint. */
export const TOOL_CHOICES = ['read_files', 'search_codebase', 'fetch_web_content', 'editor', 'run_commands'] as const

export function readFields(automation?: AutomationDetails): AutomationFields {
  const { name = '', description = '', eventType = '', prompt = '', tasks = [] } = automation ?? {}
  const { scheduleText = '', scheduleLabel = '', tools = [], providerId = '', modelId = '' } = automation ?? {}
  return {
    name,
    description,
    scheduleText: scheduleText || scheduleLabel,
    eventType,
    prompt,
    tasks,
    tools: tools.length > 0 ? tools : DEFAULT_AUTOMATION_TOOLS,
    model: { providerId, modelId },
  }
}

/** Whether something that was stored can be gone on with: some of the fields, and no others. */
export function isSomeFields(stored: unknown): boolean {
  const all = { ...readFields(), tasks: [createStep([])] }
  return isRecord(stored) && Object.keys(stored).every((name) => name in all) && isLike({ ...all, ...stored }, all)
}

/** Only what the person has changed is saved: somebody else may have changed the rest. */
export function pickChanges(before: AutomationFields, after: AutomationFields): Partial<AutomationFields> {
  const fields = Object.keys(after) as (keyof AutomationFields)[]
  return Object.fromEntries(
    fields.filter((field) => !isEqual(before[field], after[field])).map((field) => [field, after[field]]),
  )
}

export type AutomationProblem = 'name' | 'prompt' | 'tools' | 'when'

/** What is missing without which it cannot be saved. */
export function findProblem(fields: AutomationFields, isTimeNew: boolean): AutomationProblem | undefined {
  const { name, scheduleText, prompt, tasks, tools } = fields
  if (name.trim() === '') return 'name'
  if (isTimeNew && scheduleText.trim() === '') return 'when'
  const isAsked = tasks.length > 0 ? tasks.every(({ objective }) => objective.trim() !== '') : prompt.trim() !== ''
  if (!isAsked) return 'prompt'
  return tools.length === 0 ? 'tools' : undefined
}

/** A time is not among them: a model reads it first. */
export function toInput({ eventType, model, tasks, tools, ...texts }: Partial<AutomationFields>) {
  return {
    ...texts,
    ...model,
    ...(eventType && { eventType }),
    ...(tasks && tasks.length > 0 && { tasks: [...tasks] }),
    ...(tools && { tools: [...tools] }),
  }
}
