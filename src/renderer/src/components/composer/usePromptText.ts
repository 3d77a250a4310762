import { useLayoutEffect, useState, type RefObject } from 'react'
import { usePromptHistory } from '../sessions/promptHistory.ts'
import { updateDraft, type Prompt } from '../sessions/sessionDrafts.ts'
import { useSessionDraft } from './useSessionDraft.ts'

/**
 * What stands in the text field: the draft, or an earlier prompt that lies over it. The draft below stays as it is until
 * that prompt is changed or sent.
 */
export function usePromptText(draftId: string, field: RefObject<HTMLTextAreaElement | null>) {
  const draft = useSessionDraft(draftId)
  const { history, record } = usePromptHistory(draftId)
  const [recalled, setRecalled] = useState<{ index: number; text: string; over: string }>()
  // A recalled prompt hides the draft only until the draft changes.
  const isRecalled = recalled?.over === draft.text
  const text = isRecalled ? recalled.text : draft.text

  const selectionStart = isRecalled ? text.length : draft.selectionStart
  const selectionEnd = isRecalled ? text.length : draft.selectionEnd
  useLayoutEffect(() => {
    // A text that nobody typed moves the caret to its end.
    const element = field.current!
    if (element.selectionStart === selectionStart && element.selectionEnd === selectionEnd) return
    element.setSelectionRange(selectionStart, selectionEnd)
  }, [field, selectionStart, selectionEnd])

  return {
    text,
    /** The draft up to the caret. */
    written: !isRecalled && selectionStart === selectionEnd ? text.slice(0, selectionStart) : '',

    write(next: string, start: number, end = start) {
      // One press of the up arrow brings back the draft that a changed prompt replaces.
      if (isRecalled) record(draft.text)
      setRecalled(undefined)
      updateDraft(draftId, { text: next, selectionStart: start, selectionEnd: end })
    },

    select(start: number, end: number) {
      if (!isRecalled) updateDraft(draftId, { selectionStart: start, selectionEnd: end })
    },

    /** Goes through the earlier prompts. Answers whether there was one to go to, so that the key has done its work. */
    browse(by: 1 | -1): boolean {
      const { selectionStart: start, selectionEnd: end } = field.current!
      const isAtEdge = start === end && (start === 0 || (isRecalled && end === text.length))
      if (by === -1 ? !isAtEdge || history.length === 0 : !isRecalled) return false
      const index = Math.max(0, (isRecalled ? recalled.index : history.length) + by)
      const earlier = history[index]
      setRecalled(earlier === undefined ? undefined : { index, text: earlier, over: draft.text })
      return true
    },

    /** Takes out what is to be sent. */
    take(): Prompt {
      setRecalled(undefined)
      const { images, attachments, files } = draft
      const taken = { images: [], attachments: [], files: [] }
      updateDraft(draftId, isRecalled ? { ...taken, notSent: null } : { ...taken, text: '' })
      return { text, images, attachments, files }
    },
  }
}
