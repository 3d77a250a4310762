import { isTouch } from '../ui/index.ts'
import type { FileDocument } from './fileDocument.ts'

/** Puts the cursor into an open file. Not by touch, where a keyboard would cover it. */
export function focusFile(sessionId: string, path: string): void {
  void import('./fileDocuments.ts').then(({ documentOf }) => focusText(documentOf(sessionId, path)))
}

/** Like `focusFile`, for a document that has been opened. */
export function focusText(document: FileDocument): void {
  if (!isTouch()) void document.withEditor((editor) => editor.focus())
}
