import { isTouch } from '../ui/index.ts'
import { COMPOSER_FOCUS_EVENT } from './sessionDrafts.ts'

/** Lets the person write on. Not by touch, where a keyboard would cover the conversation. */
export function focusComposer(draftId: string): void {
  if (isTouch()) return
  window.dispatchEvent(new CustomEvent(COMPOSER_FOCUS_EVENT, { detail: { sessionId: draftId } }))
}
