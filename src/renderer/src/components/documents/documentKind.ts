/*
 * Sorts documents by two ordered tables, one from path endings to the way of showing, one from
 * media types to icons. Each lookup takes the first match and has a fallback, so an unknown file
 * still gets a kind and an icon.
 */
import {
  File,
  FileImage,
  FileSpreadsheet,
  FileText,
  FileType,
  Folder,
  Presentation,
  type LucideIcon,
} from 'lucide-react'
import type { DocumentEntry } from '@loomdesk/ipc/areas/documents'

/** How a document is shown. */
export type DocumentKind = 'text' | 'markdown' | 'html' | 'image' | 'pdf' | 'word' | 'spreadsheet'

const kinds: readonly [kind: DocumentKind, ending: RegExp][] = [
  ['markdown', /\.(?:md|markdown)$/i],
  ['html', /\.html?$/i],
  ['image', /\.(?:png|jpe?g|gif|webp|avif|bmp|ico|svg)$/i],
  ['pdf', /\.pdf$/i],
  ['word', /\.docx$/i],
  ['spreadsheet', /\.(?:xlsx|xlsm|xls|ods)$/i],
]

export function findKind(path: string): DocumentKind {
  // Endings are matched without regard to case: PLAN.MD is markdown, while notes.csv is in no row
  // and becomes text.
  return kinds.find(([, ending]) => ending.test(path))?.[0] ?? 'text'
}

/** The first that fits the media type counts. */
const icons: readonly [type: RegExp, icon: LucideIcon][] = [
  [/^image\//, FileImage],
  [/^text\/|^application\/json$/, FileText],
  [/spreadsheet|excel/, FileSpreadsheet],
  [/presentation|powerpoint/, Presentation],
  [/word/, FileType],
]

export function documentIcon({ kind, mime }: Pick<DocumentEntry, 'kind' | 'mime'>): LucideIcon {
  return kind === 'folder' ? Folder : (icons.find(([type]) => type.test(mime))?.[1] ?? File)
}
