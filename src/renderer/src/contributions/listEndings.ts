import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { type Contribution, contributed } from './registry.ts'

/** What would end with a session or get lost right now, a sentence for each subject that knows of something. */
export function listEndings(session: SessionSummary, isDeleted: boolean): Promise<readonly string[]> {
  return gatherSentences((subject) => subject.endsWithSession?.(session, isDeleted))
}

export async function gatherSentences(
  ask: (subject: Contribution) => Promise<string | undefined> | undefined,
): Promise<readonly string[]> {
  const sentences = await Promise.all(
    contributed().map(async (subject) => {
      try {
        return await ask(subject)
      } catch (error) {
        // One subject's mistake must not keep people from the question.
        reportError(error)
        return undefined
      }
    }),
  )
  return sentences.filter((sentence) => sentence !== undefined)
}
