import type { SessionExtension } from '@loomdesk/engine-agents'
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
        taken = checkpoints.take(sessionId)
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
