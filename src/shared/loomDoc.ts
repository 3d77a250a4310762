/** The version of the dialect. @public */
export const LOOMDOC_VERSION = 1

/** The blocks between ":::" lines that a document may hold. @public */
export const DIRECTIVES: ReadonlySet<string> = new Set(['metrics', 'callout'])

export interface LoomDocError {
  /** Counted from 1. */
  line: number
  message: string
}

interface LoomDocHeading {
  level: number
  text: string
  id: string
  /** Counted from 1. */
  line: number
}

interface LoomDoc {
  version: typeof LOOMDOC_VERSION
  frontmatter: Readonly<Record<string, string>>
  headings: readonly LoomDocHeading[]
  source: string
}

/**
 * Reads a document and all that keeps it from being static and from staying within its folder. Like the functions below, it
 * takes any text, in linear time: a document may be one line of megabytes.
 */
export function parseLoomDoc(source: string): { document: LoomDoc; errors: readonly LoomDocError[] } {
  const lines = splitLines(source)
  const errors: LoomDocError[] = []
  const frontmatter = parseFrontmatter(lines, errors)
  const headings: LoomDocHeading[] = []
  const timesUsed = new Map<string, number>()
  for (const [index, line] of lines.entries()) {
    validateLine(line, index + 1, errors)
    const heading = readHeading(line)
    if (!heading) continue
    const base = toId(heading.text)
    const times = timesUsed.get(base) ?? 0
    timesUsed.set(base, times + 1)
    headings.push({ ...heading, id: times === 0 ? base : `${base}-${times}`, line: index + 1 })
  }
  const { version } = frontmatter
  if (version !== undefined && version !== String(LOOMDOC_VERSION)) {
    errors.push({ line: 1, message: `Versión LoomDoc no soportada: ${version}` })
  }
  return { document: { version: LOOMDOC_VERSION, frontmatter, headings, source }, errors }
}

/** Adds what is wrong with it to `errors`. @public */
export function parseFrontmatter(lines: readonly string[], errors: LoomDocError[]): Record<string, string> {
  if (lines[0] !== '---') return {}
  const end = lines.indexOf('---', 1)
  if (end === -1) {
    errors.push({ line: 1, message: 'El frontmatter no tiene cierre ---' })
    return {}
  }
  const entries = new Map<string, string>()
  for (const [index, entry] of lines.slice(1, end).entries()) {
    const line = index + 2
    const colon = entry.indexOf(':')
    const key = entry.slice(0, colon).trim()
    if (colon < 1) errors.push({ line, message: 'Entrada de frontmatter inválida' })
    else if (!/^[a-z][a-zA-Z0-9_-]*$/.test(key)) {
      errors.push({ line, message: `Clave de frontmatter inválida: ${key}` })
    } else entries.set(key, entry.slice(colon + 1).trim())
  }
  return Object.fromEntries(entries)
}

/** Adds what is wrong with it to `errors`. @public */
export function validateLine(line: string, lineNumber: number, errors: LoomDocError[]): void {
  const report = (message: string) => errors.push({ line: lineNumber, message })
  if (/<\/?(?:script|iframe|style|object|embed)\b|\{\{|\{%/i.test(line)) {
    report('HTML ejecutable, plantilla o contenido activo no permitido')
  }
  // A target without an end is read to the end of the line, so that no later link looks for one again.
  for (const [, text = '', end] of line.matchAll(/\[[^[\]]*\]\(([^)]*)(\))?/g)) {
    if (!end) continue
    const target = text.trim()
    if (/^(?:file|data|javascript):/i.test(target)) report(`Protocolo no permitido en enlace: ${target}`)
    if (target.startsWith('/') || target.includes('../')) report(`Referencia fuera de docs/: ${target}`)
  }
  const name = opening.exec(line)?.[1]
  if (name !== undefined && !DIRECTIVES.has(name)) report(`Directiva LoomDoc desconocida: ${name}`)
}

/** Answers plain markdown, in which the blocks between ":::" lines are tables and quotes. */
export function renderLoomDoc(source: string): string {
  const rendered: string[] = []
  let open: Directive | undefined
  const close = () => {
    if (open) for (const line of renderDirective(open)) rendered.push(line)
    open = undefined
  }
  for (const line of splitLines(source)) {
    const [begin, name] = opening.exec(line) ?? []
    if (open && line.trim() === ':::') close()
    else if (open) open.body.push(line)
    else if (begin !== undefined) open = { name: name!, attributes: line.slice(begin.length), body: [] }
    else rendered.push(line)
  }
  close()
  return rendered.join('\n')
}

/** Answers the same text without blanks at the ends of lines, with single blank lines and one line feed at the end. */
export function formatLoomDoc(source: string): string {
  const lines = source
    .replace(/\r\n?/g, '\n')
    .split('\n')
    .map((line) => trimEnd(line, ' \t'))
    .filter((line, index, all) => line !== '' || all[index - 1] !== '')
  if (lines.at(-1) === '') lines.pop()
  return lines.map((line) => `${line}\n`).join('')
}

const splitLines = (source: string) => source.split(/\r?\n/)

const opening = /^\s*:::\s*([A-Za-z0-9_-]+)/

function readHeading(line: string): Pick<LoomDocHeading, 'level' | 'text'> | undefined {
  const [marks, { length: level } = ''] = /^(#{1,3})\s/.exec(line) ?? []
  const content = marks && line.slice(marks.length)
  if (!content) return undefined
  // What consists of closing marks alone is named by the first of them.
  const text = trimEnd(content.trim(), '#').trim() || content.trim().charAt(0)
  // A lone carriage return ends a line, too.
  return /[\r\u2028\u2029]/.test(text || content) ? undefined : { level, text }
}

const toId = (text: string) =>
  text
    .toLowerCase()
    .split(/[^\p{L}\p{M}\p{N}_]+/u)
    .filter(Boolean)
    .join('-') || 'section'

interface Directive {
  name: string
  /** With the blanks before them. */
  attributes: string
  body: string[]
}

function renderDirective({ name, attributes, body }: Directive): string[] {
  if (!DIRECTIVES.has(name)) return [`:::${name}${attributes}`, ...body, ':::']
  if (name === 'metrics') return ['| Value | Label |', '| --- | --- |', ...renderMetrics(body)]
  if (name !== 'callout') return body
  const title = /title="([^"]+)"/.exec(attributes)?.[1]
  return [...(title ? [`> **${title}**`] : []), ...body.map((line) => `> ${line.trimStart()}`)]
}

function renderMetrics(body: readonly string[]): string[] {
  /** Equal values all have the label behind the first of them. */
  const labels = new Map<string, string>()
  return body.flatMap((line, index) => {
    if (!/^\s*-\s+value:/.test(line)) return []
    const label = labels.get(line) ?? textBehind('label:', body[index + 1])
    labels.set(line, label)
    return [`| ${textBehind('value:', line)} | ${label} |`]
  })
}

function textBehind(name: string, line = ''): string {
  const start = line.indexOf(name)
  return start === -1 ? '' : line.slice(start + name.length).trim()
}

/** A pattern for the end of a text tries every run of these characters before it, again and again. */
function trimEnd(text: string, characters: string): string {
  let end = text.length
  while (end > 0 && characters.includes(text.charAt(end - 1))) end--
  return text.slice(0, end)
}
