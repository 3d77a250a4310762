import type { PlanItem, PlanState } from '@loomdesk/ipc/areas/plan'
import { planTree } from '../../shared/plans/planGraph.ts'
import type { RejectedPins } from './applyPlanEdits.ts'

/** The whole plan, as agents read it. */
export function renderPlanForModel({ currentRevision, items, revisionCount }: PlanState): string {
  if (items.length === 0) return `Plan is empty (revision ${currentRevision}).`
  const facts = `revision ${currentRevision}, ${items.length} item(s), ${revisionCount} revision(s)`
  return [`Current plan (${facts}):`, ...items.map(renderItem)].join('\n')
}

/** The tasks as people read them, in Markdown: what is dropped is no part of the plan any more. */
export function renderPlanForPeople(items: readonly PlanItem[]): string {
  return planTree(items.filter(({ status }) => status !== 'dropped'))
    .map(({ item: { type, status, title, note, doneWhen }, depth }) => {
      const box = type === 'milestone' ? '' : `[${status === 'done' ? 'x' : ' '}] `
      const details = [note, doneWhen].flatMap((text) => text?.replaceAll(/\s+/g, ' ').trim() || [])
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

function renderItem(item: PlanItem): string {
  const { agent, plannedAgent, ownedPaths, eligibleAgents, images = [] } = item
  return [
    item.parentId ? '  ' : '',
    `- [${item.status}] (${item.type}) ${item.id}: ${item.title}`,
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

function renderFact(label: string, text?: string): string {
  return text ? ` [${label}: ${text}]` : ''
}
