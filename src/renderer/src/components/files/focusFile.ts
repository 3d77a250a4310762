import { isTouch } from '../ui/index.ts'

/** Puts the cursor into an open file. Not by touch, where a keyboard would cover it. */
export function focusFile(sessionId: string, path: string): void {
  if (isTouch()) return
  void import('./fileDocuments.ts').then(({ documentOf }) =>
    documentOf(sessionId, path).withEditor((editor) => editor.focus()),
  )
}
