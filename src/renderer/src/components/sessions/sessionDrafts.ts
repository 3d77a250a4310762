import type { AttachmentRef } from '@loomdesk/engine-shared/browser'
import { DRAFT_LIFETIME_MS } from '@loomdesk/ipc/constants/attachment'
import { getRendererDeviceId, readStoredJson, Store, storePerKey, writeStorage } from '../../store/index.ts'

/** What can be sent. */
export interface Prompt {
  text: string
  /** Data URLs. */
  images: readonly string[]
  attachments?: readonly AttachmentRef[]
  /** Files that become attachments as soon as there is a session for them. */
  files?: readonly File[]
}

/** What a person is writing to a session. Its images and files live in memory only. */
export interface SessionDraft extends Required<Prompt> {
  selectionStart: number
  selectionEnd: number
  updatedAt: number
  /** Why a message that is back in the draft was not sent. */
  notSent: string | null
}

type DraftPatch = Partial<Omit<SessionDraft, 'updatedAt'>>

const EMPTY_DRAFT: SessionDraft = Object.freeze({
  text: '',
  images: [],
  attachments: [],
  files: [],
  selectionStart: 0,
  selectionEnd: 0,
  updatedAt: 0,
  notSent: null,
})

export const draftOf = storePerKey((sessionId) => new Store(loadDraft(storageKey(sessionId))))

export function readDraft(sessionId: string): SessionDraft {
  return draftOf(sessionId).getState()
}

/** A draft without text, images and files is none. Every composer of the session hears of the change. */
export function updateDraft(sessionId: string, patch: DraftPatch): void {
  const current = readDraft(sessionId)
  const next = { ...current, ...patch }
  next.selectionStart = Math.min(Math.max(0, next.selectionStart), next.text.length)
  next.selectionEnd = Math.min(Math.max(next.selectionStart, next.selectionEnd), next.text.length)
  const isUnchanged =
    next.text === current.text &&
    next.images === current.images &&
    next.attachments === current.attachments &&
    next.files === current.files &&
    next.selectionStart === current.selectionStart &&
    next.selectionEnd === current.selectionEnd &&
    next.notSent === current.notSent
  if (isUnchanged) return

  const isEmpty = !next.text && [next.images, next.attachments, next.files].every(({ length }) => length === 0)
  const draft = isEmpty ? EMPTY_DRAFT : { ...next, updatedAt: Date.now() }
  // Images would soon fill the storage.
  const stored = isEmpty ? null : JSON.stringify({ ...draft, images: [], files: [] })
  writeStorage(storageKey(sessionId), stored)
  draftOf(sessionId).set(draft)
}

export function clearSessionDraft(sessionId: string): void {
  updateDraft(sessionId, { text: '', images: [], attachments: [], files: [] })
}

/** Puts text, with its images and attachments, behind what the person has already written, and gives them the composer. */
export function moveToSessionComposer(
  sessionId: string,
  text: string,
  { images = [], attachments = [] }: Partial<Pick<Prompt, 'attachments' | 'images'>> = {},
): void {
  const current = readDraft(sessionId)
  const joined = current.text.trim() ? `${current.text.trimEnd()}\n\n${text}` : text
  updateDraft(sessionId, {
    text: joined,
    images: images.length > 0 ? [...current.images, ...images] : current.images,
    attachments: attachments.length > 0 ? [...current.attachments, ...attachments] : current.attachments,
    selectionStart: joined.length,
    selectionEnd: joined.length,
  })
  window.dispatchEvent(new CustomEvent(COMPOSER_FOCUS_EVENT, { detail: { sessionId } }))
}

/** Puts what was spoken where the caret stands, as words of their own. */
export function insertIntoDraft(sessionId: string, spoken: string): void {
  const { text, selectionStart, selectionEnd } = readDraft(sessionId)
  const before = text.slice(0, selectionStart)
  const after = text.slice(selectionEnd)
  const start = before + (/\S$/.test(before) ? ' ' : '') + spoken
  const caret = start.length
  updateDraft(sessionId, {
    text: start + (/^\S/.test(after) ? ' ' : '') + after,
    selectionStart: caret,
    selectionEnd: caret,
  })
}

/** Puts a message that was not sent before what was written since then. The caret stays in that. */
export function returnToDraft(
  sessionId: string,
  { text, images, attachments = [], files = [] }: Prompt,
  notSent: string | null = null,
): void {
  const current = readDraft(sessionId)
  const before = current.text && text ? `${text}\n\n` : text
  updateDraft(sessionId, {
    text: before + current.text,
    images: [...images, ...current.images],
    attachments: [...attachments, ...current.attachments],
    files: [...files, ...current.files],
    selectionStart: before.length + current.selectionStart,
    selectionEnd: before.length + current.selectionEnd,
    notSent,
  })
}

/** A file has arrived that was attached to the session's next message. After a crash, it may do so once more. */
export function addAttachment(sessionId: string, attachment: AttachmentRef): void {
  const others = readDraft(sessionId).attachments.filter(({ attachmentId }) => attachmentId !== attachment.attachmentId)
  updateDraft(sessionId, { attachments: [...others, attachment] })
}

/** Under this id the first prompt is kept until there is a session for it. */
export const NEW_SESSION_DRAFT = 'new-session'

/** Sent to the window. Its detail names the session whose composer takes the focus. */
export const COMPOSER_FOCUS_EVENT = 'loomdesk:focus-composer'

function loadDraft(key: string): SessionDraft {
  const stored = readStoredJson(key) as Partial<SessionDraft> | null | undefined
  if (typeof stored?.text !== 'string' || typeof stored.updatedAt !== 'number') return EMPTY_DRAFT
  if (Date.now() - stored.updatedAt <= DRAFT_LIFETIME_MS) {
    const attachments = (stored.attachments ?? []).filter(isAttachment)
    return { ...EMPTY_DRAFT, ...stored, images: [], attachments, files: [] }
  }
  writeStorage(key, null)
  return EMPTY_DRAFT
}

function isAttachment(value: Partial<AttachmentRef> | null): boolean {
  const { attachmentId, deviceId, sessionId, checksum } = value ?? {}
  return [attachmentId, deviceId, sessionId, checksum].every((text) => typeof text === 'string')
}

/** Each session has a draft of its own on each device. */
function storageKey(sessionId: string): string {
  return `loomdesk.draft.${getRendererDeviceId()}:${sessionId}`
}
