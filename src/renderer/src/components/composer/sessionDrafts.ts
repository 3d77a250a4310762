import { getRendererDeviceId, readStoredJson, Store, storePerKey, writeStorage } from '../../store/index.ts'

/** What can be sent. */
export interface Prompt {
  text: string
  /** Data URLs. */
  images: readonly string[]
}

/** What a person is writing to a session. Its images live in memory only. */
export interface SessionDraft extends Prompt {
  selectionStart: number
  selectionEnd: number
  updatedAt: number
  /** Why a message that is back in the draft was not sent. */
  notSent: string | null
}

type DraftPatch = Partial<Omit<SessionDraft, 'updatedAt'>>

const LIFETIME_MS = 30 * 24 * 60 * 60 * 1000

const EMPTY_DRAFT: SessionDraft = Object.freeze({
  text: '',
  images: [],
  selectionStart: 0,
  selectionEnd: 0,
  updatedAt: 0,
  notSent: null,
})

export const draftOf = storePerKey((sessionId) => new Store(loadDraft(storageKey(sessionId))))

export function readDraft(sessionId: string): SessionDraft {
  return draftOf(sessionId).getState()
}

/** A draft without text and images is none. Every composer of the session hears of the change. */
export function updateDraft(sessionId: string, patch: DraftPatch): void {
  const current = readDraft(sessionId)
  const next = { ...current, ...patch }
  next.selectionStart = Math.min(Math.max(0, next.selectionStart), next.text.length)
  next.selectionEnd = Math.min(Math.max(next.selectionStart, next.selectionEnd), next.text.length)
  const isUnchanged =
    next.text === current.text &&
    next.images === current.images &&
    next.selectionStart === current.selectionStart &&
    next.selectionEnd === current.selectionEnd &&
    next.notSent === current.notSent
  if (isUnchanged) return

  const draft = next.text || next.images.length > 0 ? { ...next, updatedAt: Date.now() } : EMPTY_DRAFT
  // Images would soon fill the storage.
  const stored = draft === EMPTY_DRAFT ? null : JSON.stringify({ ...draft, images: [] })
  writeStorage(storageKey(sessionId), stored)
  draftOf(sessionId).set(draft)
}

export function clearSessionDraft(sessionId: string): void {
  updateDraft(sessionId, { text: '', images: [] })
}

/** Puts text, with its images, behind what the person has already written, and gives them the composer. */
export function moveToSessionComposer(sessionId: string, text: string, images: readonly string[] = []): void {
  const current = readDraft(sessionId)
  const joined = current.text.trim() ? `${current.text.trimEnd()}\n\n${text}` : text
  updateDraft(sessionId, {
    text: joined,
    images: images.length > 0 ? [...current.images, ...images] : current.images,
    selectionStart: joined.length,
    selectionEnd: joined.length,
  })
  window.dispatchEvent(new CustomEvent(COMPOSER_FOCUS_EVENT, { detail: { sessionId } }))
}

/** Puts a message that was not sent before what was written since then. The caret stays in that. */
export function returnToDraft(sessionId: string, { text, images }: Prompt, notSent: string | null = null): void {
  const current = readDraft(sessionId)
  const before = current.text && text ? `${text}\n\n` : text
  updateDraft(sessionId, {
    text: before + current.text,
    images: [...images, ...current.images],
    selectionStart: before.length + current.selectionStart,
    selectionEnd: before.length + current.selectionEnd,
    notSent,
  })
}

/** Sent to the window. Its detail names the session whose composer takes the focus. */
export const COMPOSER_FOCUS_EVENT = 'loomdesk:focus-composer'

function loadDraft(key: string): SessionDraft {
  const stored = readStoredJson(key) as Partial<SessionDraft> | null | undefined
  if (typeof stored?.text !== 'string' || typeof stored.updatedAt !== 'number') return EMPTY_DRAFT
  if (Date.now() - stored.updatedAt <= LIFETIME_MS) return { ...EMPTY_DRAFT, ...stored, images: [] }
  writeStorage(key, null)
  return EMPTY_DRAFT
}

/** Two devices, or two sessions, never share one. */
function storageKey(sessionId: string): string {
  return `loomdesk.draft.${getRendererDeviceId()}:${sessionId}`
}
