import { truncateMiddleByChars } from '@loomdesk/engine-shared'
import type { PlanGoal, PlanItem, PlanState } from '@loomdesk/ipc/areas/plan'
import { nextReadyItems, planTree } from '../../shared/plans/planGraph.ts'
import type { RejectedPins } from './applyPlanEdits.ts'

const PLAN_HEADER = 'Current plan (revision '

/** The heading above the tasks in the first message about a project's plan. */
export const LAUNCH_HEADER = '## Tareas del plan'

/** A conversation that contains one of these headers holds its plan. */
export const PLAN_HEADERS = [PLAN_HEADER, LAUNCH_HEADER]

/** How many tasks agents read of a large plan. They can get the others. */
const NEXT_ITEMS = 10

/** How many items a digest names, and how much it says of each, in characters. */
const DIGEST_ITEMS = 20
const DIGEST_LINE = 300

/** How many characters a plan may have for agents always to get the whole of it. */
export const LONGEST_SHORT_PLAN = 5000

/** After a change of the person, up to here. With each change, a larger one would take much of the conversation. */
export const LONGEST_EDITED_PLAN = 100_000

/** How much they are told of each text of a task. Somebody may have pasted a whole log. */
const LONGEST_TEXT = 10_000

/** The whole plan, as agents read it. */
export function renderPlanForModel(plan: PlanState): string {
  const { currentRevision, items } = plan
  if (items.length === 0) return `Plan is empty (revision ${currentRevision}).`
  return [renderHeader(plan), ...items.map(renderItem)].join('\n')
}

/** The whole plan or, of a large one, the next tasks. */
export function renderPlanBriefly(plan: PlanState, longest = LONGEST_SHORT_PLAN): string {
  const whole = renderPlanForModel(plan)
  return whole.length > longest ? renderNextItems(plan, nextReadyItems(plan.items)) : whole
}

/** How a large plan stands, in a few lines: what is being done, and what is stuck. */
export function renderPlanDigest(
  { currentRevision, items }: PlanState,
  { getToolName = 'plan_get', fullPlanHint = true } = {},
): string {
  if (items.length === 0) return `Plan is empty (revision ${currentRevision}).`
  const counts = [...Map.groupBy(items, ({ status }) => status)].map(([status, { length }]) => `${length} ${status}`)
  const header = `Plan digest (revision ${currentRevision}, ${items.length} item(s): ${counts.join(', ')}).`
  const hint = ` Call \`${getToolName}\` for the full plan before acting on any item that is not listed here.`
  const active = items.filter(({ status }) => status === 'in_progress' || status === 'blocked')
  const others = active.length - DIGEST_ITEMS
  const lines = active.slice(0, DIGEST_ITEMS).map(({ status, type, id, title, note }) => {
    const line = `- [${status}] (${type}) ${id}: ${toLine(title)}${note ? ` — ${toLine(note)}` : ''}`
    if (line.length <= DIGEST_LINE) return line
    return `${line.slice(0, DIGEST_LINE).toWellFormed()}… (truncated; see ${getToolName})`
  })
  return [
    fullPlanHint ? header + hint : header,
    ...(active.length > 0 ? ['In progress or blocked:'] : []),
    ...lines,
    ...(others > 0 ? [`… and ${others} more in progress or blocked (see ${getToolName}).`] : []),
  ].join('\n')
}

/** The items that are ready, with all their details. */
export function renderNextItems(plan: PlanState, ready: readonly PlanItem[]): string {
  const next = ready.slice(0, NEXT_ITEMS).map(shortenTexts)
  const others = ready.length - next.length
  return [
    renderHeader(plan),
    ...next.flatMap((item) => [
      `- ${item.id} (${item.status}): [ready] ${toLine(item.title)}`,
      `  (${item.type})${renderFacts(item)}`,
    ]),
    ...(others > 0 ? [`… and ${others} more that are ready.`] : []),
    ...(plan.items.length > next.length ? ['`plan_get` shows the whole plan.'] : []),
  ].join('\n')
}

/** One line, so that it is found again in the conversation. */
export function renderGoal({ condition }: PlanGoal): string {
  return `Persistent goal: ${toLine(condition)}`
}

/** The tasks as people read them, in Markdown: what is dropped is no part of the plan any more. */
export function renderPlanForPeople(items: readonly PlanItem[]): string {
  return planTree(items.filter(({ status }) => status !== 'dropped'))
    .map(({ item: { type, status, title, note, doneWhen }, depth }) => {
      const box = type === 'milestone' ? '' : `[${status === 'done' ? 'x' : ' '}] `
      const details = [note, doneWhen].flatMap((text) => (text && toLine(text)) || [])
      return `${'  '.repeat(depth)}- ${box}${[`**${title.trim()}**`, ...details].join(' — ')}`
    })
    .join('\n')
}

/** What the agent has to know of changes that were not made. */
export function renderRejectedPins(rejectedPins: readonly RejectedPins[]): string | undefined {
  if (rejectedPins.length === 0) return undefined
  const lines = rejectedPins.map(
    ({ id, rejected }) =>
      `- ${id}: ${rejected.map(({ field, kept }) => `${field} (kept "${String(kept)}")`).join(', ')}`,
  )
  return [
    'The user pinned these fields by editing them; your changes to them were NOT applied. Do not retry them — change something else or ask the user:',
    ...lines,
  ].join('\n')
}

function renderHeader({ currentRevision, items, revisionCount }: PlanState): string {
  return `${PLAN_HEADER}${currentRevision}, ${items.length} item(s), ${revisionCount} revision(s)):`
}

function renderItem(item: PlanItem): string {
  const { parentId, status, type, id, title } = item
  return `${parentId ? '  ' : ''}- [${status}] (${type}) ${id}: ${toLine(title)}${renderFacts(item)}`
}

function renderFacts(item: PlanItem): string {
  const { agent, plannedAgent, ownedPaths, eligibleAgents, images = [] } = item
  return [
    item.note ? ` — ${item.note}` : '',
    renderFact('depends on', item.dependsOn?.join(', ')),
    renderFact('done when', item.doneWhen),
    renderFact('attachments (read them)', item.attachments?.join(', ')),
    agent ? renderFact('profile', agent) : renderFact('planned profile', plannedAgent),
    renderFact('model', item.model),
    renderFact('effort', item.effort),
    // That nothing is to change is a statement, too.
    renderFact('expected changes', ownedPaths && JSON.stringify(ownedPaths)),
    eligibleAgents ? ` [capable agents: ${eligibleAgents.join(', ')}]` : '',
    images.length > 0 ? renderFact('pictures', String(images.length)) : '',
    renderFact('pinned by user', item.pinnedFields?.join(', ')),
  ].join('')
}

function shortenTexts(item: PlanItem): PlanItem {
  const { title, note, doneWhen } = item
  return { ...item, title: shorten(title), note: note && shorten(note), doneWhen: doneWhen && shorten(doneWhen) }
}

function shorten(text: string): string {
  return truncateMiddleByChars(
    text,
    LONGEST_TEXT,
    (count) => ` [... ${count} characters left out, see \`plan_get\` ...] `,
  )
}

function toLine(text: string): string {
  return text.replaceAll(/\s+/g, ' ').trim()
}

function renderFact(label: string, text?: string): string {
  return text ? ` [${label}: ${text}]` : ''
}
