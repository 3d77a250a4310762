import { parseMarkdownFrontmatter } from '@loomdesk/engine-shared'

export type InstructionKind = 'rule' | 'skill' | 'workflow'

/** What a markdown file asks of agents. */
export interface Instructions {
  name: string
  /** In one line. */
  description?: string
  /** It is there, but does not count. */
  disabled: boolean
  text: string
  frontmatter: Record<string, unknown>
}

/** Reads a file of instructions, and says what is wrong with one that cannot count. */
export function parseInstructions(kind: InstructionKind, content: string, fallbackName: string): Instructions {
  const hasHead = kind !== 'rule' || saysSomethingOfRule(content)
  const {
    data: frontmatter,
    body,
    parseError,
  } = hasHead
    ? parseMarkdownFrontmatter(content)
    : { data: {} as Record<string, unknown>, body: content, parseError: undefined }
  if (parseError !== undefined) throw new Error(`Failed to parse YAML frontmatter: ${parseError}`)
  const text = body.trim()
  if (text === '') throw new Error(`Missing instructions body in ${kind} file.`)
  const name = readText(frontmatter['name']) ?? fallbackName.trim()
  if (name === '') throw new Error(`Missing ${kind} name.`)
  const description = readText(frontmatter['description'])
  const disabled = frontmatter['disabled'] ?? frontmatter['enabled'] === false
  return { name, ...(description && { description }), disabled: disabled === true, text, frontmatter }
}

/** Rules begin with a line of dashes also where people only divide their text. One that is switched off must stay so. */
function saysSomethingOfRule(content: string): boolean {
  const [, head = ''] = /^\uFEFF?---[ \t]*\r?\n([^]*?)^---[ \t]*$/m.exec(content) ?? []
  return /^["']?(?:name|description|disabled|enabled)["']?[ \t]*:/m.test(head)
}

function readText(value: unknown): string | undefined {
  return (typeof value === 'string' && value.trim()) || undefined
}
