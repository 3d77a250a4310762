import { join } from 'node:path'
import { isContextMessage } from '@loomdesk/engine-core/sessions'
import {
  formatAttachmentContext,
  formatDisplayUserInput,
  parseAttachmentContext,
  type ProviderMessage,
} from '@loomdesk/engine-shared'
import { stripInternalUserNotes } from '../../shared/internalUserNotes.ts'
import type { SessionAccess } from './access/sessionAccess.ts'
import { listFolder } from './durableRecord.ts'
import { decompressTranscript, isCompressed } from './sessionFolders.ts'
import type { SessionServices } from './sessionServices.ts'
import type { SessionStore } from './sessionStore.ts'

interface Needs extends Pick<SessionServices, 'dataDir' | 'engine'> {
  store: SessionStore
  access: SessionAccess
}

/** The conversations of the sessions, as people read them. */
export class Transcripts {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Unpacks the transcript of an archived session. Call it before the engine writes. */
  async expand(sessionId: string): Promise<void> {
    const { access, dataDir } = this.#needs
    const sessionsDir = join(dataDir, 'sessions')
    if (isCompressed(sessionsDir, sessionId)) {
      await access.write(sessionId, () => decompressTranscript(sessionsDir, sessionId))
    }
  }

  async readMessages(sessionId: string): Promise<ProviderMessage[]> {
    return toReadableMessages(await this.readStored(sessionId))
  }

  /** Reads the conversation with all that was written for the agent alone. */
  readStored(sessionId: string): Promise<ProviderMessage[]> {
    const { access, dataDir, store, engine } = this.#needs
    return access.read(sessionId, async () => {
      store.refreshSessionsFromDisk()
      store.requireRecord(sessionId)
      try {
        return await engine.engine.readMessages(sessionId)
      } catch (error) {
        // A damaged one is moved aside once it is no longer packed, and the conversation goes on without it.
        if (!isCompressed(join(dataDir, 'sessions'), sessionId)) throw error
        await this.expand(sessionId)
        return engine.engine.readMessages(sessionId)
      }
    })
  }

  /** What could not be read of a conversation stays beside it until somebody removes it. */
  listDamaged(sessionId: string): string[] {
    const folder = join(this.#needs.dataDir, 'sessions', sessionId)
    const names = listFolder(folder).filter((name) => name.startsWith(`${sessionId}.messages.json.corrupt-`))
    return names.map((name) => join(folder, name))
  }
}

/** Leaves out what was written for the agent alone. */
export function toReadableMessages(messages: readonly ProviderMessage[]): ProviderMessage[] {
  return withoutContextMessages(messages).map(stripUserInputWrapper)
}

/** What a message says, without what tools have done or answered. */
export function textOf({ content }: Pick<ProviderMessage, 'content'>): string {
  if (typeof content === 'string') return content.trim()
  return content
    .flatMap((block) => (block.type === 'text' ? block.text : []))
    .join('\n')
    .trim()
}

/** What people and agents said. What a compaction has written for the agent alone moves nothing in it. */
export function withoutContextMessages(messages: readonly ProviderMessage[]): ProviderMessage[] {
  return messages.filter((message) => !isContextMessage(message))
}

/** A person's message as it was written, without what was added to it for the agent. */
function stripUserInputWrapper(message: ProviderMessage): ProviderMessage {
  const { role, content, metadata } = message
  if (role !== 'user') return message
  const toText = (text: string) => {
    const shown = toDisplayText(text)
    if (metadata?.typedText === undefined) return shown
    return metadata.typedText + formatAttachmentContext(parseAttachmentContext(shown)?.attachments)
  }
  if (typeof content === 'string') return { ...message, content: toText(content) }
  return {
    ...message,
    content: content.map((block) => (block.type === 'text' ? { ...block, text: toText(block.text) } : block)),
  }
}

function toDisplayText(text: string): string {
  return stripInternalUserNotes(formatDisplayUserInput(text))
}
