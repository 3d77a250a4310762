import type { PlanItem } from '@loomdesk/ipc/areas/plan'

export type UltraPhase = 'implementation' | 'review'

/** What every agent reads of the session. */
export interface PromptContext {
  sessionSummary: string
  planDigest: string
  planItems: readonly PlanItem[]
  constraints: readonly string[]
}

/** How much agents read of the note of a related task. */
const RELATED_NOTE = 300

/**
 * Asks an agent to do a task, or to judge how it was done. The interface reads phase and title from the first line. The
 * feedback is what a review has asked to change.
 */
export function buildUltraPrompt(
  context: PromptContext,
  item: PlanItem,
  phase: UltraPhase,
  implementationSummary?: string,
  reviewFeedback?: string,
): string {
  const { id, title, note, doneWhen, images = [] } = item
  const parts = [
    `${phase === 'implementation' ? 'Implement' : 'Review'} task [${id}]: ${title}`,
    note && `Task description: ${note}`,
    doneWhen && `Completion criteria: ${doneWhen}`,
    `Session summary:\n${context.sessionSummary}`,
    `Plan overview:\n${context.planDigest}`,
    listRelatedTasks(context.planItems, item),
    images.length > 0 &&
      `Images: ${images.length} image reference(s) belong to this task. Inspect the supplied references; do not infer their contents from this text.`,
    ...context.constraints.map((constraint) => `Constraint: ${constraint}`),
    ...(phase === 'implementation'
      ? [
          'Implement only this task. Return strict JSON with status "ready_for_review" and summary when complete, or status "blocked" with a concrete reason when it cannot proceed.',
          implementationSummary && `Previous implementation summary:\n${implementationSummary}`,
          reviewFeedback && `Reviewer requested changes:\n${reviewFeedback}`,
        ]
      : [
          'Review the implementation independently against the task and completion criteria. Return strict JSON with status "approved" and summary, "changes_requested" with a concrete reason, or "blocked" with a concrete reason.',
          implementationSummary
            ? `Implementation summary:\n${implementationSummary}`
            : 'Implementation summary is missing.',
          reviewFeedback && `Previous review feedback to verify:\n${reviewFeedback}`,
        ]),
  ]
  return parts.filter(Boolean).join('\n\n')
}

/** The tasks that this one waits for, and those that wait for it. */
function listRelatedTasks(items: readonly PlanItem[], task: PlanItem): string | undefined {
  const lines = items.flatMap(({ id, title, status, note, dependsOn }) => {
    if (id === task.id) return []
    const isDependency = task.dependsOn?.includes(id)
    if (!isDependency && !dependsOn?.includes(task.id)) return []
    const relation = isDependency ? 'dependency' : 'dependent'
    return `- [${status}] (${relation}) ${id}: ${title}${note ? ` — ${shorten(note)}` : ''}`
  })
  return lines.length > 0 ? ['Related tasks:', ...lines].join('\n') : undefined
}

function shorten(note: string): string {
  return note.length > RELATED_NOTE ? `${note.slice(0, RELATED_NOTE).toWellFormed()}…` : note
}
