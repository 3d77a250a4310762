import { join } from 'node:path'
import { formatDisplayUserInput, type ProviderMessage } from '@loomdesk/engine-shared'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import { stripInternalUserNotes } from '../../shared/internalUserNotes.ts'
import type { SessionDeletions } from './sessionDeletions.ts'
import type { SessionFences } from './sessionFences.ts'
import { decompressTranscript, isCompressed } from './sessionFolders.ts'
import type { SessionScopes } from './sessionScopes.ts'
import type { SessionServices } from './sessionServices.ts'
import type { SessionStore } from './sessionStore.ts'

interface Needs extends Pick<SessionServices, 'dataDir' | 'engine'> {
  store: SessionStore
  scopes: SessionScopes
  fences: SessionFences
  deletions: SessionDeletions
}

/** The conversations of the sessions, as people read them. */
export class Transcripts {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Call it inside the session's fence before the engine reads. Fails for a session that is being deleted. */
  async expand(sessionId: string): Promise<void> {
    const { scopes, store, deletions, dataDir } = this.#needs
    const sessionsDir = join(dataDir, 'sessions')
    const requireSession = () => {
      store.requireRecord(sessionId)
      deletions.assertNoDeletionPending(sessionId)
    }
    try {
      await scopes.withSessionScopeTransaction(sessionId, () => {
        requireSession()
        return decompressTranscript(sessionsDir, sessionId)
      })
    } catch (error) {
      // On a full disk there is no lock to be had, but a conversation can still be read.
      if (!hasErrorCode(error, 'ENOSPC') || isCompressed(sessionsDir, sessionId)) throw error
      requireSession()
    }
  }

  async readMessages(sessionId: string): Promise<ProviderMessage[]> {
    const { fences, engine } = this.#needs
    const messages = await fences.whileProducing(sessionId, async () => {
      await this.expand(sessionId)
      return engine.engine.readMessages(sessionId)
    })
    return messages.map(stripUserInputWrapper)
  }
}

/** A person's message as it was written, without what was added to it for the agent. */
function stripUserInputWrapper(message: ProviderMessage): ProviderMessage {
  const { role, content } = message
  if (role !== 'user') return message
  if (typeof content === 'string') return { ...message, content: toDisplayText(content) }
  return {
    ...message,
    content: content.map((block) => (block.type === 'text' ? { ...block, text: toDisplayText(block.text) } : block)),
  }
}

function toDisplayText(text: string): string {
  return stripInternalUserNotes(formatDisplayUserInput(text))
}
