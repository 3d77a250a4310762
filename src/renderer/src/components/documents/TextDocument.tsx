import { type RefObject, useMemo } from 'react'
import { parseLoomDoc } from '../../../../shared/loomDoc.ts'
import { useStore } from '../../store/index.ts'
import type { FileDocument } from '../files/fileDocument.ts'
import { FilePane } from '../files/FilePane.tsx'
import { HtmlArtifactFrame } from './HtmlArtifactFrame.tsx'
import { MarkdownView } from './MarkdownView.tsx'
import { MistakesLine } from './MistakesLine.tsx'

interface TextDocumentProps {
  document: FileDocument
  path: string
  /** How it is shown while nobody changes it. */
  readAs: 'markdown' | 'html' | undefined
  /** What scrolls then. */
  reading: RefObject<HTMLDivElement | null>
  onShowLine(line: number): void
  onOpen(path: string): void
  readPicture(path: string): Promise<string>
  onClose(): void
  /** Absent where no other document can stand beside it. */
  onSaveAs: (() => void) | undefined
}

/** In characters. Longer ones would hold the page up, and stay in their editor. */
const LONG_TEXT = 300_000

/** A text as it is meant to be read, or in its editor. */
export function TextDocument(props: TextDocumentProps) {
  const { document, path, readAs, reading, onShowLine, onOpen, readPicture, onClose, onSaveAs } = props
  const state = useStore(document)
  const written = state.kind === 'text' ? state.editor.text : undefined
  // Problems are only shown to people who may edit the document.
  const saved = state.kind === 'text' && !state.isReadOnly ? state.saved : undefined
  const isShort = written !== undefined && written.length <= LONG_TEXT
  const text = useMemo(() => (readAs && isShort ? written.toString() : undefined), [readAs, isShort, written])
  const mistakes = useMemo(
    () => (saved && /\.(?:md|markdown)$/i.test(path) ? parseLoomDoc(saved.toString()).errors : []),
    [saved, path],
  )
  return (
    <div className="flex h-full flex-col">
      <div className="min-h-0 flex-1">
        <FilePane {...{ document, path, onClose, onSaveAs }}>
          {text !== undefined && (
            <div ref={reading} className="min-h-0 flex-1 overflow-y-auto">
              {readAs === 'markdown' && <MarkdownView {...{ text, path, onOpen, readPicture }} />}
              {readAs === 'html' && <HtmlArtifactFrame html={text} title={path} />}
            </div>
          )}
        </FilePane>
      </div>
      {mistakes.length > 0 && <MistakesLine mistakes={mistakes} onShowLine={onShowLine} />}
    </div>
  )
}
