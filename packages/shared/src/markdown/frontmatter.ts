import { parse, stringify } from 'yaml'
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
    const parseError = error instanceof Error ? error.message : String(error)
    return { data: {}, body: content, hadFrontmatter: true, parseError }
  }
}

/** Writes a text that `parseMarkdownFrontmatter` takes apart again. */
export function formatMarkdownFrontmatter(data: Record<string, unknown>, body: string): string {
  return `---\n${stringify(data, { lineWidth: 0 })}---\n${body}`
}
