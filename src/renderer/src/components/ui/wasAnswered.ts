/** Whether an answer was refused because the card is closed: somebody else was faster, or the agent no longer waits. */
export function wasAnswered(error: unknown): boolean {
  return error instanceof Error && error.message.includes('Unknown or already-resolved')
}
