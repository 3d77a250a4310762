/*
 * Registers how calls of the scheduler tools are shown: icon, wording, the question put to the
 * person and, for those that change something, the details beneath it. Tool names are matched by
 * pattern, and the question for a change is looked up by the exact name. The details are built
 * from the fields of the call, which are unknown values and so are each checked before use.
 */
import { CalendarClock } from 'lucide-react'
import { contribute } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'
import { TOOL_CHOICES } from './automationFields.ts'

type Fields = Readonly<Record<string, unknown>>

/**
 * The keys have to cover the same names as the automationChange pattern below, since the lookup
 * casts the tool name. A name that only the pattern knows would get undefined as its question.
 */
const QUESTIONS = {
  scheduler_create: 'automationTools.ask.create',
  scheduler_update: 'automationTools.ask.update',
  scheduler_pause: 'automationTools.ask.pause',
  scheduler_resume: 'automationTools.ask.resume',
  scheduler_delete: 'automationTools.ask.delete',
  scheduler_run: 'automationTools.ask.run',
} as const

contribute('automationTools', {
  tools: {
    automationLook: {
      names: /^scheduler_(?:list|inspect)$/,
      icon: CalendarClock,
      action: 'automationTools.look',
      question: 'automationTools.lookQuestion',
      done: 'automationTools.looked',
    },
    automationChange: {
      names: /^scheduler_(?:create|update|pause|resume|delete|run)$/,
      icon: CalendarClock,
      action: 'automationTools.change',
      question: (tool) => QUESTIONS[tool as keyof typeof QUESTIONS],
      details: describeAutomation,
      done: 'automationTools.changed',
    },
  },
})

/** When, where and with what it works: once the person has agreed, nobody asks them again. */
function describeAutomation({
  newName,
  description,
  enabled,
  webhookEnabled,
  model,
  schedule,
  timezone,
  nextRun,
  until,
  folder,
  mode,
  tools,
  prompt,
  tasks,
}: Fields) {
  const toolNames = listTexts(tools)
  // Tasks count here only as plain texts. They are numbered after filtering, so "Read", "" and
  // "Write" become "1. Read" and "2. Write".
  const objectives = listTexts(tasks)
  // An absent field adds no line, but some empty values do: until as null says that there is no
  // end, and model as "" says that the automation uses its own default wording for the model.
  // Booleans are tested by type, so that false is told as well.
  return [
    ...(isText(newName) ? [i18n.t('automationTools.newName', { name: newName })] : []),
    ...(isText(description) ? [description] : []),
    ...(typeof enabled === 'boolean' ? [i18n.t(enabled ? 'automations.stateActive' : 'automations.statePaused')] : []),
    ...(typeof webhookEnabled === 'boolean'
      ? [i18n.t(webhookEnabled ? 'automationTools.webhook' : 'automationTools.noWebhook')]
      : []),
    ...(isText(schedule) ? [isText(timezone) ? i18n.t('automationTools.when', { schedule, timezone }) : schedule] : []),
    ...(isText(nextRun)
      ? [i18n.t('automationTools.next', { time: nextRun }), i18n.t('automations.runsWhileOpen')]
      : []),
    ...(isText(until) ? [i18n.t('automationTools.until', { time: until })] : []),
    ...(until === null ? [i18n.t('automations.noEnd')] : []),
    ...(isText(folder) ? [i18n.t('automationTools.folder', { folder })] : []),
    ...(isText(prompt) ? [prompt] : []),
    ...objectives.map((objective, index) => `${index + 1}. ${objective}`),
    ...(mode === 'plan' || mode === 'act' ? [i18n.t(`automationTools.${mode}`)] : []),
    ...(isText(model) ? [i18n.t('automationTools.model', { model })] : []),
    ...(model === '' ? [`${i18n.t('automations.model')}: ${i18n.t('automations.ownModel')}`] : []),
    ...(toolNames.length > 0 ? [i18n.t('automationTools.tools', { tools: toolNames.map(nameTool).join(', ') })] : []),
    ...(toolNames.includes('run_commands') ? [i18n.t('automations.commandsHint')] : []),
  ]
}

function nameTool(tool: string): string {
  // Searching the list, instead of testing membership, gives back the narrow type that the text
  // key needs. A tool outside TOOL_CHOICES keeps its raw name.
  const known = TOOL_CHOICES.find((choice) => choice === tool)
  return known ? i18n.t(`automations.tools.${known}`) : tool
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== ''
}

/**
 * Anything but an array gives an empty list, and entries that are empty or no strings drop out:
 * ["editor", "", 3] becomes ["editor"].
 */
function listTexts(value: unknown): string[] {
  return Array.isArray(value) ? value.filter(isText) : []
}
