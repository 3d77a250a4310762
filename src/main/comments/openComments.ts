/*
 * Keeps what people write on changed lines as findings in the artifact store, and hands the open
 * ones to the agent as a note. Writing, removing and marking as sent all pass through one helper,
 * which takes write access to the session and then broadcasts the whole list anew. A comment
 * starts open and becomes sent once the note that carries it is confirmed.
 */
import type { ToolArtifactStore } from '@loomdesk/engine-core/artifacts'
import { commentChannels, lineCommentChannels, type LineComment } from '@loomdesk/ipc/areas/comment'
import { serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager, SessionModule } from '../sessions/index.ts'
import { writeCommentNote } from './writeCommentNote.ts'

interface Needs extends ServiceBase {
  artifactStore: ToolArtifactStore
  sessions: SessionManager
}

const CATEGORY = 'user-comment'

/** Opens the comments of people on the changes of agents, which get them with the next message. */
export function openComments({ artifactStore, sessions, broadcast, log }: Needs) {
  const list = async (sessionId: string): Promise<LineComment[]> => {
    // Agents report findings, too, and could call theirs the same.
    const written = (await artifactStore.list(sessionId)).filter(({ ownerId }) => ownerId === sessionId)
    const artifacts = written.toSorted((a, b) => a.createdAt - b.createdAt)
    // Each comment takes along the id of its artifact, because removing and marking need it. An
    // artifact without findings adds nothing.
    return artifacts.flatMap(({ artifactId, findings = [] }) =>
      findings.flatMap((finding) => (finding.category === CATEGORY ? [{ ...finding, artifactId }] : [])),
    )
  }
  const announce = async (sessionId: string) => {
    broadcast({ kind: 'comments-changed', sessionId, payload: { comments: await list(sessionId) } })
  }
  // Announces while access is still held, so the list that goes out is the one this work has left.
  // If the work throws, nothing is announced.
  const change = <Result>(sessionId: string, work: () => Promise<Result>): Promise<Result> =>
    sessions.access.write(sessionId, async () => {
      const result = await work()
      await announce(sessionId)
      return result
    })
  // Marks exactly the comments that were in the note. One written after the note was read stays
  // open for the next message.
  const markSent = (sessionId: string, comments: readonly LineComment[]) =>
    change(sessionId, async () => {
      for (const comment of comments) {
        await artifactStore.updateFinding(sessionId, sessionId, comment.artifactId, comment, 'sent')
      }
    }).catch((error: unknown) => log.error({ err: error, sessionId }, 'Comments may reach the agent twice'))

  const sessionModule: SessionModule = {
    async readNotes(sessionId, isFromPerson) {
      // Only with the person's next message: they may still be writing comments.
      if (!isFromPerson) return undefined
      const open = (await list(sessionId)).filter(({ status }) => status === 'open')
      if (open.length === 0) return undefined
      // Reading the note changes nothing. Until confirm is called, the comments stay open and
      // would be in the next note as well. The promise can be dropped, since markSent logs its own
      // failure.
      return { text: writeCommentNote(open), confirm: () => void markSent(sessionId, open) }
    },
  }
  const channels = {
    ...serve(lineCommentChannels, {
      'session:artifactComment': ({ sessionId, commentId, body, ...place }) =>
        change(sessionId, async () => {
          const { artifactId, findings = [] } = await artifactStore.write({
            sessionId,
            ownerId: sessionId,
            toolCallId: `user-review-${commentId}`,
            content: JSON.stringify({ kind: 'inline-review-comment', ...place, body }),
            mimeType: 'application/json',
            caption: 'Inline review comment',
            findings: [{ ...place, priority: 'low', category: CATEGORY, summary: body, scenario: body }],
          })
          return { artifactId, findings: findings.map((finding) => ({ ...finding, artifactId })) }
        }),
    }),
    ...serve(commentChannels, {
      'comment:list': ({ sessionId }) => list(sessionId),
      'comment:remove': ({ sessionId, artifactId }) =>
        change(sessionId, async () => {
          // After a double click, it is gone the second time.
          const isThere = (await list(sessionId)).some((comment) => comment.artifactId === artifactId)
          // Looking in the list also keeps this channel to comments of people: the id of an
          // agent's finding is not in it and is passed over.
          if (isThere) await artifactStore.remove(sessionId, sessionId, artifactId)
        }),
    }),
  }
  return { channels, sessionModule }
}
