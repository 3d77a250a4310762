import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { contributed } from './registry.ts'

/** What would end with a session or get lost right now, a sentence for each subject that knows of something. */
export async function listEndings(session: SessionSummary, isDeleted: boolean): Promise<readonly string[]> {
  const sentences = await Promise.all(
    contributed().map(async ({ endsWithSession }) => {
      try {
        return await endsWithSession?.(session, isDeleted)
      } catch (error) {
        // One subject's mistake must not keep people from the question.
        reportError(error)
        return undefined
      }
    }),
  )
  return sentences.filter((sentence) => sentence !== undefined)
}
