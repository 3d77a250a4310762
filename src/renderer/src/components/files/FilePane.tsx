/*
 * Shows a document according to the kind of its state: a spinner, a text editor, a picture, or a
 * message on why there is nothing to see. The pane subscribes to the document, so a change of
 * state redraws it. A text with a problem gets a bar below it that can close the file, save it
 * elsewhere or return the focus to the text.
 */
import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { EmptyState, InlineError, Spinner } from '../ui/index.ts'
import type { CodeEditor } from './codeEditor.ts'
import type { FileDocument } from './fileDocument.ts'
import { focusText } from './focusFile.ts'
import { SaveProblemBar } from './SaveProblemBar.tsx'

interface FilePaneProps {
  document: FileDocument
  path: string
  onClose(): void
  /**
   * Optional, and handed on to SaveProblemBar as it is, undefined included.
   */
  onSaveAs?: () => void
  /** Shows a text in the place of its editor. */
  children?: ReactNode
}

export function FilePane({ document, path, onClose, onSaveAs, children }: FilePaneProps) {
  const { t } = useTranslation()
  const state = useStore(document)
  switch (state.kind) {
    case 'reading':
      return (
        // Most files are there before anybody waits for them.
        <div className="grid h-full animate-[fade_180ms_400ms_both] place-items-center">
          <Spinner />
        </div>
      )
    // Children take the place of the editor but not of the problem bar, which stays below
    // whichever is shown.
    case 'text':
      return (
        <div className="flex h-full flex-col">
          {children || <TextEditor editor={state.editor} />}
          {state.problem && (
            <SaveProblemBar
              {...{ document, onClose, onSaveAs }}
              problem={state.problem}
              onLeave={() => focusText(document)}
            />
          )}
        </div>
      )
    case 'image':
      return (
        <figure className="flex h-full flex-col">
          <img src={state.dataUrl} alt={path} className="min-h-0 flex-1 object-scale-down p-4" />
          <figcaption className="px-4 py-2 text-secondary text-muted">{t('files.imageReadOnly')}</figcaption>
        </figure>
      )
    case 'binary':
      return <EmptyState title={t('files.binary')} />
    case 'tooLarge':
      return <EmptyState title={t('files.tooLarge')} />
    case 'missing':
      return <EmptyState title={t('files.missing', { path })} />
    case 'failed':
      return <InlineError className="p-4">{state.message}</InlineError>
  }
}

/**
 * Lends the editor an element to show itself in. What show returns goes to React as the cleanup,
 * and the effect runs again when another editor is passed.
 */
function TextEditor({ editor }: { editor: CodeEditor }) {
  // React fills the ref before layout effects run, which is why the effect can read it without a
  // null check.
  const place = useRef<HTMLDivElement>(null)
  // A layout effect, since the scroll position would be lost by the time of other effects.
  useLayoutEffect(() => editor.show(place.current!), [editor])
  return <div ref={place} className="min-h-0 flex-1" />
}
