/** What was said to another program's agent, and what it has answered. */
export interface ExternalConversation {
  title?: string | undefined
  /** The folder in which it took place, if that is known. */
  folder?: string | undefined
  messages: ExternalMessage[]
}

export interface ExternalMessage {
  id?: string
  role: 'user' | 'assistant'
  content: string
  /** Milliseconds since the epoch. */
  at?: number | undefined
}

/** A conversation that can be imported. */
export interface ImportSource {
  source: 'claude' | 'codex'
  id: string
  title: string
  projectPath?: string | undefined
  updatedAt: string
}

/** The programs' names as people know them. */
export const PROGRAM_NAMES = { claude: 'Claude Code', codex: 'Codex' } as const

const TITLE_LENGTH = 60

/** Makes a title for a conversation that nobody has given a name. */
export function titleFrom(firstWords: string): string {
  return firstWords.slice(0, TITLE_LENGTH).replaceAll(/\r?\n/g, ' ')
}

export function matchesQuery(query: string | undefined, texts: readonly string[]): boolean {
  const wanted = query?.toLowerCase() ?? ''
  return texts.some((text) => text.toLowerCase().includes(wanted))
}
