/**
 * Keeps the checklist states as literals, so that types can follow them.
 */
export const CHECKLIST_STATUSES = ['new', 'analysis', 'in_progress', 'review', 'done', 'blocked', 'discarded'] as const
