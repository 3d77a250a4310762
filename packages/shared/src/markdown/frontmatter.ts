import { Document, isMap, parse, parseDocument, stringify } from 'yaml'
import { formatError } from '../errors/index.ts'
import { isRecord } from '../json/index.ts'

export interface MarkdownFrontmatter {
  /** Empty when there is no frontmatter or it is no mapping. */
  data: Record<string, unknown>
  /** The text after the frontmatter. All of the content when there is none or it does not parse. */
  body: string
  hadFrontmatter: boolean
  parseError?: string
}

/** A block between two lines of three hyphens, at the very start of the file. */
const FRONTMATTER_REGEX = /^\uFEFF?---[ \t]*\r?\n(?:([^]*?)\r?\n)??---[ \t]*(?:\r?\n|$)/

/** Splits a markdown file into its YAML frontmatter and its text. */
export function parseMarkdownFrontmatter(content: string): MarkdownFrontmatter {
  const match = FRONTMATTER_REGEX.exec(content)
  if (!match) return { data: {}, body: content, hadFrontmatter: false }
  try {
    const data: unknown = parse(match[1] ?? '', { logLevel: 'error' })
    return { data: isRecord(data) ? data : {}, body: content.slice(match[0].length), hadFrontmatter: true }
  } catch (error) {
    return { data: {}, body: content, hadFrontmatter: true, parseError: formatError(error) }
  }
}

/** Writes a text that `parseMarkdownFrontmatter` takes apart again. */
export function formatMarkdownFrontmatter(data: Record<string, unknown>, body: string): string {
  return `---\n${stringify(data, { lineWidth: 0 })}---\n${body}`
}

/**
 * Changes members of a file's frontmatter, and its text where one is given. Comments, line ends and all else stay as they
 * are. Undefined takes a member away.
 */
export function changeMarkdownFrontmatter(
  content: string,
  changes: Readonly<Record<string, unknown>>,
  newBody?: string,
): string {
  const { body, parseError } = parseMarkdownFrontmatter(content)
  const source = parseError === undefined ? FRONTMATTER_REGEX.exec(content)?.[1] : undefined
  const written = parseDocument(source ?? '')
  const document = isMap(written.contents) ? written : new Document({})
  for (const [key, value] of Object.entries(changes)) {
    if (value === undefined) document.delete(key)
    else document.set(key, value)
  }
  const isEmpty = isMap(document.contents) && document.contents.items.length === 0
  const head = isEmpty ? '' : `---\n${document.toString({ lineWidth: 0 })}---\n`
  const lineEnd = content.includes('\r\n') ? '\r\n' : '\n'
  const write = (text: string) => text.replaceAll(/\r?\n/g, lineEnd)
  const mark = content.startsWith('\uFEFF') ? '\uFEFF' : ''
  return mark + write(head) + (newBody === undefined ? body.replace(/^\uFEFF/, '') : write(newBody))
}
