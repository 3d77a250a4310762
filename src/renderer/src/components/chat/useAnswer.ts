import { formatError } from '@loomdesk/engine-shared/browser'
import { useState, type MouseEvent } from 'react'

/** Sends one answer at a time. After one that did not arrive there can be another. */
export function useAnswer() {
  const [isSent, setSent] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const answer = async (send: () => Promise<void>) => {
    if (isSent) return
    setSent(true)
    setError(null)
    try {
      await send()
    } catch (failure) {
      setError(formatError(failure))
      setSent(false)
    }
  }
  return { isSent, error, answer }
}

/** For the element around the buttons that answer. */
export const answerButtons = {
  /** Cards follow one another in one place, and the second half of a double click would answer what nobody has read. */
  onClickCapture(event: MouseEvent): void {
    if (event.detail > 1) event.stopPropagation()
  },
  /** Whoever was writing writes on: the composer keeps the focus, which would be lost with the card. */
  onMouseDown(event: MouseEvent): void {
    event.preventDefault()
  },
}
