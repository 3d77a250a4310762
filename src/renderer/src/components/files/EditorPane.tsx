import { useEffect, useRef } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { EmptyState, InlineError } from '../ui/index.ts'
import { documentOf, type FileDocument } from './fileDocument.ts'

/** One file of a session's folder: its text to be changed, its picture, or why it shows neither. */
export function EditorPane({ sessionId, path }: { sessionId: string; path: string }) {
  const { t } = useTranslation()
  const document = documentOf(sessionId, path)
  const state = useStore(document.store)
  switch (state.kind) {
    case 'reading':
      return null
    case 'text':
      return <TextEditor document={document} />
    case 'image':
      return (
        <figure className="flex h-full flex-col">
          <img src={state.dataUrl} alt={path} className="min-h-0 flex-1 object-contain p-4" />
          <figcaption className="p-2 text-secondary text-muted">{t('files.imageReadOnly')}</figcaption>
        </figure>
      )
    case 'binary':
      return <EmptyState title={t('files.binary')} />
    case 'tooLarge':
      return <EmptyState title={t('files.tooLarge')} />
    case 'failed':
      return <InlineError className="p-4">{state.message}</InlineError>
  }
}

function TextEditor({ document }: { document: FileDocument }) {
  const place = useRef<HTMLDivElement>(null)
  useEffect(() => document.show(place.current!), [document])
  return <div ref={place} className="h-full overflow-hidden" />
}
