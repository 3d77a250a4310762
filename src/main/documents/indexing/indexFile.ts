/** Stands at the top of each library that has been indexed. */
export const DOCUMENT_INDEX_FILENAME = 'loom-index.md'

export interface IndexEntry {
  path: string
  /** The digest that the document had when it was described. */
  digest: string
  summary: string
  keywords: readonly string[]
  /** What the file is, where that is no text. */
  kindLabel?: string
}

const HEADING = '# Índice de documentos'
const ORIGIN = '> Generado automáticamente por LoomDesk. Los documentos originales no se modifican.'

/** The longest index for agents, about 3000 tokens. Each request of each session takes it along. */
const MAX_PROMPT_CHARS = 12_000

export function formatIndex(entries: readonly IndexEntry[]): string {
  const blocks = entries.map(({ path, digest, summary, keywords, kindLabel }) => [
    `## \`${path}\``,
    `<!-- loom-index:entry path="${encodeURIComponent(path)}" digest="${digest}"${kindLabel ? ` kind="${encodeURIComponent(kindLabel)}"` : ''} -->`,
    ...(kindLabel ? [`- **Tipo**: ${kindLabel}`] : []),
    `- **Resumen**: ${summary}`,
    ...(keywords.length > 0 ? [`- **Claves**: ${keywords.join(', ')}`] : []),
    '',
  ])
  const body = blocks.length > 0 ? blocks.flat() : ['No hay documentos en esta biblioteca.', '']
  return [HEADING, '', ORIGIN, '', ...body].join('\n')
}

/** What an earlier run has written, also where a person has changed it since. Entries that cannot be read are left out. */
export function parseIndex(text: string): IndexEntry[] {
  const entry = /^<!-- loom-index:entry path="([^"]+)" digest="([\da-f]{64})"(?: kind="([^"]*)")? -->\n/gm
  const found = [...text.matchAll(entry)]
  return found.flatMap(([comment, path = '', digest = '', kind], index): IndexEntry[] => {
    const start = found[index]!.index + comment.length
    const body = text.slice(start, found[index + 1]?.index)
    const [, summary] = /^- \*\*Resumen\*\*: *(.*)$/m.exec(body) ?? []
    const [, keywords = ''] = /^- \*\*Claves\*\*: *(.*)$/m.exec(body) ?? []
    if (!summary) return []
    try {
      const kindLabel = kind && decodeURIComponent(kind)
      return [
        {
          path: decodeURIComponent(path),
          digest,
          summary,
          keywords: keywords.split(',').flatMap((keyword) => keyword.trim() || []),
          ...(kindLabel && { kindLabel }),
        },
      ]
    } catch {
      return []
    }
  })
}

/** The index as agents read it. */
export function cleanIndexForPrompt(text: string): string {
  const cleaned = text
    .replaceAll(/[ \t]*<!--\s*loom-index:.*?-->\n?/g, '')
    .replace(/^# Índice de documentos\n+/m, '')
    .replace(/^> Generado automáticamente.*\n+/m, '')
    .trim()
  if (cleaned.length <= MAX_PROMPT_CHARS) return cleaned
  return `${cleaned.slice(0, MAX_PROMPT_CHARS).trimEnd()}\n\n[... índice truncado por longitud ...]`
}
