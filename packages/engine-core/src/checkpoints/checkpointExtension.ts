import type { SessionExtension } from '@loomdesk/engine-agents'
import { opensTurn } from '../sessions/index.ts'
import type { Checkpoints } from './checkpoints.ts'

/** Takes a checkpoint for each turn of a session. The agent need not wait for it until it changes something. */
export function createCheckpointExtension(checkpoints: Checkpoints, sessionId: string): SessionExtension {
  let taken = Promise.resolve()
  let mayHaveChangedFiles = false
  return {
    name: 'checkpoints',
    hooks: {
      async beforeRun({ snapshot }) {
        if (snapshot.parentAgentId) return
        mayHaveChangedFiles = false
        const { messages } = snapshot
        const opening = messages.findLastIndex(
          ({ role, metadata }) => role === 'user' && opensTurn({ role, metadata, content: '' }),
        )
        // A summary may have taken the place of the message.
        const isTriedAgain = messages.slice(Math.max(0, opening)).some(({ role }) => role === 'assistant')
        taken = checkpoints.take(sessionId, isTriedAgain)
      },
      async beforeTool({ input, isReadOnly, toolCall }) {
        if (isReadOnly) return
        mayHaveChangedFiles = true
        await taken
        await checkpoints.keepIgnored(sessionId, toolCall.toolName, input)
      },
      async afterRun({ snapshot }) {
        // A person may change a file as soon as the turn has ended.
        if (mayHaveChangedFiles && !snapshot.parentAgentId) await checkpoints.noteTurnEnd(sessionId)
      },
    },
  }
}
