import type { SyntheticEvent } from 'react'

/**
 * Keeps an event from the components around a field. `stopPropagation` would keep it from the window as well, and the browser
 * would print, load the page again or close the window at the keys for that.
 */
export function keepFromParents(event: SyntheticEvent): void {
  event.isPropagationStopped = () => true
}
