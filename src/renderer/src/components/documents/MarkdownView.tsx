import { useCallback, useMemo } from 'react'
import { renderLoomDoc } from '../../../../shared/loomDoc.ts'
import { decodeName, Markdown } from '../ui/Markdown.tsx'

interface MarkdownViewProps {
  text: string
  /** Opens another document by its path. */
  onOpen(path: string): void
  /** The path of the document itself. */
  path: string
  /** Answers a picture of the library as a data address. */
  readPicture(path: string): Promise<string>
}

/** A document as it is to be read, like a conversation. */
export function MarkdownView({ text, path, onOpen, readPicture }: MarkdownViewProps) {
  const rendered = useMemo(() => renderLoomDoc(text.replace(frontmatter, '')), [text])
  const open = (link: string) => {
    const target = resolveLink(path, link)
    if (target !== undefined) onOpen(target)
  }
  const readLinked = useCallback(
    async (address: string) => {
      const target = resolveLink(path, address)
      if (target === undefined || /^[a-z]+:/i.test(address)) throw new Error('It is no picture of the library.')
      return readPicture(target)
    },
    [path, readPicture],
  )
  return (
    <article className="mx-auto max-w-180 px-4 py-4 text-conversation">
      <Markdown onOpenDocumentLink={open} readPicture={readLinked}>
        {rendered}
      </Markdown>
    </article>
  )
}

/** The properties at the beginning of a document, which markdown would take for a title. */
const frontmatter = /^---\r?\n(?:[^]*?\n)?---\r?(?:\n|$)/

/** The document that a link of another one leads to. Links stay within the library. */
export function resolveLink(path: string, link: string): string | undefined {
  const target = decodeName(link.split('#', 1)[0]!)
  if (target === '' || target.startsWith('/') || target.includes('..')) return undefined
  const folder = path.slice(0, path.lastIndexOf('/') + 1)
  return folder + target.replace(/^(?:\.\/)+/, '')
}
