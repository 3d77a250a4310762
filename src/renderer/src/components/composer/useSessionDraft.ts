import { useMemo } from 'react'
import { useStore } from '../../store/index.ts'
import { clearSessionDraft, draftOf, readDraft, type SessionDraft, updateDraft } from './sessionDrafts.ts'

/** What the person is writing to the session, shared by all who show it. */
export function useSessionDraft(sessionId: string) {
  const draft = useStore(draftOf(sessionId))
  const setters = useMemo(() => draftSetters(sessionId), [sessionId])
  return { ...draft, ...setters }
}

type Next<Value> = Value | ((current: Value) => Value)

function draftSetters(sessionId: string) {
  return {
    setText: (text: Next<string>) => updateDraft(sessionId, { text: resolve(text, readDraft(sessionId).text) }),
    setTextAndSelection: (text: string, selectionStart: number, selectionEnd = selectionStart) =>
      updateDraft(sessionId, { text, selectionStart, selectionEnd }),
    setImages: (images: Next<SessionDraft['images']>) =>
      updateDraft(sessionId, { images: resolve(images, readDraft(sessionId).images) }),
    setAttachments: (attachments: Next<SessionDraft['attachments']>) =>
      updateDraft(sessionId, { attachments: resolve(attachments, readDraft(sessionId).attachments) }),
    setSelection: (selectionStart: number, selectionEnd = selectionStart) =>
      updateDraft(sessionId, { selectionStart, selectionEnd }),
    clear: () => clearSessionDraft(sessionId),
  }
}

function resolve<Value>(next: Next<Value>, current: Value): Value {
  return typeof next === 'function' ? (next as (current: Value) => Value)(current) : next
}
