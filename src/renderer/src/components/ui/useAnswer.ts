import { useState, type MouseEvent } from 'react'
import { useAttempt } from './useAttempt.ts'

/** Sends one answer. After one that did not arrive there can be another. */
export function useAnswer() {
  const { isBusy, error, attempt } = useAttempt()
  /** The card goes with an event, which comes after that. */
  const [hasArrived, setArrived] = useState(false)
  const answer = async (send: () => Promise<void>) => {
    if (hasArrived) return
    await attempt(async () => {
      await send()
      setArrived(true)
    })
  }
  return { isSent: isBusy || hasArrived, error, answer }
}

/** For the element around the buttons that answer. */
export const answerButtons = {
  /** Cards follow one another in one place, and the second half of a double click would answer what nobody has read. */
  onClickCapture(event: MouseEvent): void {
    if (event.detail > 1) event.stopPropagation()
  },
  /** Leaves the focus in the composer, so that who was writing can go on. It would be lost with the card. */
  onMouseDown(event: MouseEvent): void {
    event.preventDefault()
  },
}
