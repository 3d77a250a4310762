import { useRef } from 'react'
import { focusComposer } from './focusComposer.ts'
import { NEW_SESSION_DRAFT } from './sessionDrafts.ts'

/**
 * For a menu or dialog of a session: whoever has chosen there writes on, while Escape leads back to its button. Give
 * `onCloseAutoFocus` to its content, and let all that is chosen go through `choosing`.
 */
export function useBackToComposer(sessionId: string | undefined = NEW_SESSION_DRAFT) {
  const hasChosen = useRef(false)
  return {
    choosing<Choice extends unknown[]>(choose: (...choice: Choice) => void) {
      return (...choice: Choice) => {
        hasChosen.current = true
        choose(...choice)
      }
    },
    onCloseAutoFocus(event: Event): void {
      if (!hasChosen.current) return
      hasChosen.current = false
      event.preventDefault()
      focusComposer(sessionId)
    },
  }
}
