/*
 * Keeps the unsent text, images and selection of each session in memory, with a copy in the
 * browser's storage that leaves the images out. Reading tries memory first, then storage, and
 * drops what is older than the lifetime. Changes go through `updateDraft`, which corrects the
 * selection, stores the result and then tells the listeners of that key. Memory, storage and
 * listeners share one key made of device and session.
 */
import { getRendererDeviceId } from './deviceId.ts'
import { readStoredJson, writeStorage } from './storage.ts'

/** What a person is writing to a session. */
export interface SessionDraft {
  text: string
  /** Data URLs. They live in memory only. */
  images: readonly string[]
  /**
   * Offsets into `text`. `updateDraft` keeps 0 <= start <= end <= text length.
   */
  selectionStart: number
  selectionEnd: number
  updatedAt: number
}

type DraftPatch = Partial<Omit<SessionDraft, 'updatedAt'>>

/**
 * 30 days, counted from the last change, since `updateDraft` renews `updatedAt`.
 */
const LIFETIME_MS = 30 * 24 * 60 * 60 * 1000

/**
 * One shared object, so that repeated reads of a session without a draft answer the same identity;
 * frozen because everybody gets the same one.
 */
const EMPTY_DRAFT: SessionDraft = Object.freeze({
  text: '',
  images: [],
  selectionStart: 0,
  selectionEnd: 0,
  updatedAt: 0,
})

const drafts = new Map<string, SessionDraft>()
const listeners = new Map<string, Set<() => void>>()

/**
 * A draft found in storage is put into memory, so later reads answer the same object. An expired
 * one is removed from both places without telling the listeners.
 */
export function readDraft(sessionId: string): SessionDraft {
  const key = draftKey(sessionId)
  const draft = drafts.get(key) ?? loadDraft(key)
  if (draft && Date.now() - draft.updatedAt <= LIFETIME_MS) {
    drafts.set(key, draft)
    return draft
  }
  if (draft) store(key, null)
  return EMPTY_DRAFT
}

/** A draft without text and images is none. Every composer of the session hears of the change. */
export function updateDraft(sessionId: string, patch: DraftPatch): void {
  const current = readDraft(sessionId)
  const next = { ...current, ...patch }
  // The start is limited first, since the end depends on it. With the text cut to 'abc' and an old
  // selection of 5 to 8, the start becomes 3 and the end 3.
  next.selectionStart = Math.min(Math.max(0, next.selectionStart), next.text.length)
  next.selectionEnd = Math.min(Math.max(next.selectionStart, next.selectionEnd), next.text.length)
  // Images are compared by identity: a new array counts as a change even with the same pictures in
  // it.
  const isUnchanged =
    next.text === current.text &&
    next.images === current.images &&
    next.selectionStart === current.selectionStart &&
    next.selectionEnd === current.selectionEnd
  if (isUnchanged) return

  const key = draftKey(sessionId)
  // Stored before the listeners are told, so that one which reads the draft gets the new state.
  store(key, next.text || next.images.length > 0 ? { ...next, updatedAt: Date.now() } : null)
  for (const listener of listeners.get(key) ?? []) listener()
}

export function clearSessionDraft(sessionId: string): void {
  updateDraft(sessionId, { text: '', images: [] })
}

/** Puts text, with its images, behind what the person has already written, and gives them the composer. */
export function moveToSessionComposer(sessionId: string, text: string, images: readonly string[] = []): void {
  const current = readDraft(sessionId)
  // A draft of blanks only is replaced. Otherwise one empty line separates the two: 'Fix this '
  // and 'Log' give 'Fix this\n\nLog', with the caret at 13, its end.
  const joined = current.text.trim() ? `${current.text.trimEnd()}\n\n${text}` : text
  updateDraft(sessionId, {
    text: joined,
    images: images.length > 0 ? [...current.images, ...images] : current.images,
    selectionStart: joined.length,
    selectionEnd: joined.length,
  })
  window.dispatchEvent(new CustomEvent(COMPOSER_FOCUS_EVENT, { detail: { sessionId } }))
}

/** Sent to the window. Its detail names the session whose composer takes the focus. */
export const COMPOSER_FOCUS_EVENT = 'loomdesk:focus-composer'

/**
 * The listeners of a key form a set, so the same function subscribed twice is called once, and the
 * first stop ends it.
 */
export function subscribeToDraft(sessionId: string, listener: () => void): () => void {
  const key = draftKey(sessionId)
  const subscribed = listeners.get(key) ?? new Set()
  listeners.set(key, subscribed.add(listener))
  return () => void subscribed.delete(listener)
}

/** Two devices, or two sessions, never share one. */
export function scopedSessionDraftKey(deviceId: string, sessionId: string): string {
  return `${deviceId}:${sessionId}`
}

function draftKey(sessionId: string): string {
  return scopedSessionDraftKey(getRendererDeviceId(), sessionId)
}

/**
 * Null removes the draft from memory and storage alike. A write that storage refuses raises
 * nothing here, and the draft stays in memory.
 */
function store(key: string, draft: SessionDraft | null): void {
  if (draft) drafts.set(key, draft)
  else drafts.delete(key)
  writeStorage(storageKey(key), draft && JSON.stringify({ ...draft, images: [] }))
}

/**
 * An entry without a text or a time counts as none. A missing selection becomes 0, and images
 * start empty because they are never written.
 */
function loadDraft(key: string): SessionDraft | undefined {
  const stored = readStoredJson(storageKey(key)) as Partial<SessionDraft> | null | undefined
  if (typeof stored?.text !== 'string' || typeof stored.updatedAt !== 'number') return undefined
  const { text, updatedAt, selectionStart = 0, selectionEnd = 0 } = stored
  return { text, updatedAt, selectionStart, selectionEnd, images: [] }
}

function storageKey(key: string): string {
  return `loomdesk.draft.${key}`
}
