import { setTimeout as delay } from 'node:timers/promises'
import type { SessionChanges } from './sessionChanges.ts'
import type { SessionRecord } from './sessionRecord.ts'
import type { SessionServices } from './sessionServices.ts'

/** A model on one's own computer answers one question after the other, and the person's comes first. */
const HEAD_START_MS = 500
const TIMEOUT_MS = 30_000
const MAX_LENGTH = 120
/** More of a message says no more about its subject. */
const READ_LENGTH = 2_000

const INSTRUCTIONS = `Write a title for a conversation that begins with the user's message. Do not answer the message.
Name its subject in two to six words and in the language of the message. Reply with the title alone, in one line, without quotation marks.`

interface Needs extends Pick<SessionServices, 'askOnce' | 'log'> {
  changes: SessionChanges
}

/** Names sessions after their first message. */
export class SessionTitles {
  readonly #needs: Needs
  readonly #disposing = new AbortController()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** The message gives the title at once; a better one of a model follows when it comes. Nobody waits for it. */
  nameAfter(record: SessionRecord, message: string): void {
    if (!record.titleIsDefault) return
    const beginning = message.slice(0, READ_LENGTH)
    const derived = deriveTitle(beginning)
    this.#needs.changes.update(record.id, ({ titleIsDefault }) =>
      titleIsDefault ? { title: derived, titleIsDefault: false } : undefined,
    )
    this.#askForTitle(record, beginning, derived).catch((error: unknown) => {
      this.#needs.log.info({ err: error, sessionId: record.id }, 'A session keeps the title of its first message')
    })
  }

  dispose(): void {
    this.#disposing.abort()
  }

  async #askForTitle({ id, providerId, modelId }: SessionRecord, message: string, derived: string): Promise<void> {
    const { askOnce, changes } = this.#needs
    if (!askOnce || !providerId || !modelId) return
    const { signal } = this.#disposing
    await delay(HEAD_START_MS, undefined, { signal, ref: false })
    const { text, use } = await askOnce({
      systemPrompt: INSTRUCTIONS,
      userPrompt: message,
      providerId,
      modelId,
      thinking: false,
      timeoutMs: TIMEOUT_MS,
      signal,
    })
    await changes.charge(id, use)
    const generated = normalizeGeneratedTitle(text)
    if (generated === null) return
    // Whoever has renamed the session meanwhile keeps that name.
    changes.update(id, ({ title }) => (title === derived ? { title: generated } : undefined))
  }
}

/** A title from a person's message, without the marks of its formatting. */
export function deriveTitle(firstUserMessage: string): string {
  const plain = firstUserMessage
    .replaceAll('`', '')
    .replaceAll(emphasis, '$2')
    .replaceAll(/^#+\s*/gm, '')
  return /[^\s*_]/.test(plain) ? joinWhiteSpace(plain) : 'New session'
}

/** Marks around words, and not those within names such as `get_user_name` or `*.ts`. */
const emphasis = /(?<![\w*/])([*_]{1,3})(?=[^\s*_])(.+?)(?<=[^\s*_])\1(?![\w*./])/g

/** What a model has written as a title, or null when it is none. */
export function normalizeGeneratedTitle(raw: string): string | null {
  const answer = raw.trim()
  if (/[\r\n]/.test(answer)) return null
  const title = joinWhiteSpace(answer.replaceAll(/^[\s"'“”‘’]+|[\s"'“”‘’]+$/g, '').replace(/^#+\s*/, ''))
  return title === '' || title.length > MAX_LENGTH ? null : title
}

function joinWhiteSpace(text: string): string {
  return text.replaceAll(/\s+/g, ' ').trim()
}
