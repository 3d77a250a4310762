import { invoke } from '../../ipc/index.ts'
import { runOf } from './useLiveRun.ts'
import { isInternalEngineMessage } from './internalMessages.ts'
import { moveToSessionComposer } from './sessionDrafts.ts'

/** Stops the running turn. The messages that wait behind it would be lost with it, so they go back to the composer. */
export async function stopTurn(sessionId: string): Promise<void> {
  const { queued } = runOf(sessionId).getState()
  const waiting = queued.filter(({ prompt }) => !isInternalEngineMessage(prompt))
  const taken = await Promise.allSettled(
    waiting.map(({ id }) => invoke('session:queueDelete', { sessionId, promptId: id })),
  )
  for (const answer of taken) {
    const removed = answer.status === 'fulfilled' && answer.value.removed
    if (removed) moveToSessionComposer(sessionId, removed.prompt, removed)
  }
  await invoke('session:stop', { sessionId })
}
