/** What was said to another program's agent, and what it has answered. */
export interface ExternalConversation {
  title?: string | undefined
  /** Where it took place, as far as that is known. */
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

/** One that can be imported. */
export interface ImportSource {
  source: 'claude' | 'codex'
  id: string
  title: string
  projectPath?: string | undefined
  updatedAt: string
}

/** As people know them. */
export const PROGRAM_NAMES = { claude: 'Claude Code', codex: 'Codex' } as const

const TITLE_LENGTH = 60

/** For conversations that nobody has given a name. */
export function titleFrom(firstWords: string): string {
  return firstWords.slice(0, TITLE_LENGTH).replaceAll(/\r?\n/g, ' ')
}

export function matchesQuery(query: string | undefined, texts: readonly string[]): boolean {
  const wanted = query?.toLowerCase() ?? ''
  return texts.some((text) => text.toLowerCase().includes(wanted))
}
