import { localizedText } from '@loomdesk/ipc'

/** What somebody's word in a team can be. The names stand in the files. */
export const TEAM_ENTRY_KINDS = ['decision', 'compromiso', 'preferencia', 'duda'] as const
type TeamEntryKind = (typeof TEAM_ENTRY_KINDS)[number]

/** Stands for the agent's own reading of a matter, where nobody can be named. */
const AGENT_SUBJECT = 'agent'
const SHOWN_AGENT = 'el agente'

/** What a person of the team holds or has promised, since a certain day. */
export interface TeamEntry {
  subject: string
  role?: string
  /** The day, written as 2027-01-31. */
  date: string
  kind: TeamEntryKind
  body: string
  /** The day on which a newer one of the same person took its place. */
  supersededOn?: string
  correction?: { by: string; on: string; previousBody: string }
}

/** What the head of a person's file may say of them, by the labels that stand there. */
const PROFILE_FIELDS = { role: 'Rol', area: 'Área', contact: 'Contacto' } as const

interface TeamProfile extends Partial<Record<keyof typeof PROFILE_FIELDS, string>> {
  subject: string
  /** Nobody has confirmed it yet. */
  proposed?: true
}

class TeamEntryError extends Error {
  override readonly name = 'TeamEntryError'
}

const DATE = String.raw`\d{4}-\d{2}-\d{2}`
const HEADING_RE = new RegExp(`^### (${DATE}) · (\\S+) · (.+)$`)
const SUPERSEDED_RE = new RegExp(`^_Superada el (${DATE})`)
const CORRECTED_RE = new RegExp(`^_Corregida por (.+) el (${DATE})`)
/** Lines of a text that would be read as a part of the file's structure. */
const STRUCTURE_RE = /^([ \t]*\\*)(?=### |_Superada el |_Corregida por )/gm

export function assertValidEntry({ subject, body, date, kind }: TeamEntry): void {
  if (subject.trim() === '') {
    throw new TeamEntryError(
      localizedText(
        'Una entrada de equipo necesita saber de quién es la postura. Si no se sabe, se guarda como lectura del agente.',
        'memoryRefusal.nobody',
      ),
    )
  }
  if (body.trim() === '') throw new TeamEntryError('Una entrada de equipo sin texto no se guarda.')
  if (!new RegExp(`^${DATE}$`).test(date) || Number.isNaN(Date.parse(date))) {
    throw new TeamEntryError(
      `La fecha "${date}" no es una fecha absoluta (YYYY-MM-DD). Las fechas relativas no se guardan: dejan de entenderse solas.`,
    )
  }
  if (!TEAM_ENTRY_KINDS.includes(kind)) throw new TeamEntryError(`Tipo de entrada desconocido: "${kind}".`)
}

export function renderEntry(entry: TeamEntry): string {
  assertValidEntry(entry)
  const { subject, role, date, kind, body } = entry
  const name = subject.replaceAll(/\s+/g, ' ').trim()
  const who = isAgentEntry(entry) ? SHOWN_AGENT : role ? `${name} (${role.replaceAll(/\s+/g, ' ').trim()})` : name
  return `### ${date} · ${kind} · ${who}\n\n${body.trim().replaceAll(STRUCTURE_RE, '$1\\')}`
}

/** The line that marks an entry as history. */
export function renderSuperseded(date: string): string {
  return `_Superada el ${date} por otra entrada de la misma persona. Se conserva como historia._`
}

/** Cuts a file's text into what comes before the first entry, and then one piece for each. */
export function splitEntries(content: string): string[] {
  return content.split(/^(?=### )/m)
}

/** Reads an entry. Nothing for a piece that people have written in another form. */
export function parseEntry(piece: string): TeamEntry | undefined {
  const [heading = '', ...lines] = piece.split(/\r?\n/)
  const [, date = '', name, who = ''] = HEADING_RE.exec(heading.trim()) ?? []
  const kind = TEAM_ENTRY_KINDS.find((one) => one === name)
  if (!kind) return undefined
  const entry: TeamEntry = { ...parseWho(who), date, kind, body: '' }
  const body: string[] = []
  const previous: string[] = []
  for (const line of lines) {
    const [, supersededOn] = SUPERSEDED_RE.exec(line.trim()) ?? []
    const [, by, on] = CORRECTED_RE.exec(line.trim()) ?? []
    if (supersededOn) entry.supersededOn = supersededOn
    else if (by && on) entry.correction = { by, on, previousBody: '' }
    else if (!entry.correction) body.push(line)
    else if (line.startsWith('> ')) previous.push(line.slice(2))
  }
  entry.body = body
    .join('\n')
    .trim()
    .replaceAll(/^([ \t]*\\*)\\(?=### |_Superada el |_Corregida por )/gm, '$1')
  if (entry.correction) entry.correction.previousBody = previous.join('\n').trim()
  return entry
}

/** Reads the head of a person's file. Nothing without a heading. */
export function parseProfile(header: string): TeamProfile | undefined {
  const [, subject] = /^# +(\S.*)$/m.exec(header) ?? []
  if (subject === undefined) return undefined
  const fields = Object.entries(PROFILE_FIELDS).flatMap(([key, label]) => {
    const [, value] = new RegExp(String.raw`^- \*\*${label}:\*\* +(\S.*)$`, 'm').exec(header) ?? []
    return value === undefined ? [] : [[key, value.trim()]]
  })
  const isProposed = /ficha \*\*propuesta\*\*/i.test(header)
  return { subject: subject.trim(), ...(isProposed && { proposed: true }), ...Object.fromEntries(fields) }
}

export function parseEntries(content: string): TeamEntry[] {
  return splitEntries(content).flatMap((piece) => parseEntry(piece) ?? [])
}

export function isAgentEntry({ subject }: TeamEntry): boolean {
  return subject === AGENT_SUBJECT
}

export function isActive({ supersededOn }: TeamEntry): boolean {
  return supersededOn === undefined
}

export function isSameSubject(one: TeamEntry, other: TeamEntry): boolean {
  return normalizeSubject(one) === normalizeSubject(other)
}

/**
 * Finds where people of the team hold different things: all that holds of one kind, as soon as it comes from two
 * people.
 */
export function findDisagreements(entries: readonly TeamEntry[]): TeamEntry[][] {
  const held = entries.filter((entry) => isActive(entry) && !isAgentEntry(entry))
  const byKind = [...Map.groupBy(held, ({ kind }) => kind).values()]
  return byKind.filter((group) => new Set(group.map(normalizeSubject)).size > 1)
}

interface TeamReview {
  /** How many entries hold, and how many are history. */
  active: number
  superseded: number
  conflicts: TeamEntry[][]
  /** What speaks of code that is gone. Empty where nobody can look. */
  stale: TeamEntry[]
}

export function reviewTeamMemory(
  entries: readonly TeamEntry[],
  { existsInCode }: { existsInCode?: ((reference: string) => boolean) | undefined } = {},
): TeamReview {
  const active = entries.filter(isActive)
  return {
    active: active.length,
    superseded: entries.length - active.length,
    conflicts: findDisagreements(entries),
    stale: existsInCode
      ? active.filter(({ body }) => listReferences(body).some((reference) => !existsInCode(reference)))
      : [],
  }
}

/** The files that a text names, written as code: `src/main.ts:12`. */
function listReferences(body: string): string[] {
  return [...body.matchAll(/`([\w@.-]+(?:\/[\w@.-]+)+)(?::\d+)?`/g)].map(([, path = '']) => path)
}

function parseWho(who: string): Pick<TeamEntry, 'subject' | 'role'> {
  if (who === SHOWN_AGENT) return { subject: AGENT_SUBJECT }
  // Without its end, a name with thousands of brackets would be searched again from each of them.
  const [, subject, role] = (who.endsWith(')') && /^(.+?) \((.+)\)$/.exec(who)) || []
  return subject && role ? { subject, role } : { subject: who }
}

/** Answers the same for "Ana" and "Ana (QA)", which a file says with her role. */
export function normalizeSubject({ subject }: Pick<TeamEntry, 'subject'>): string {
  return parseWho(subject.trim()).subject.toLowerCase()
}
