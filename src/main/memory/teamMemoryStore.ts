import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { TRUNCATE_MARKER_DEFAULT, truncateMiddleByChars } from '@loomdesk/engine-shared'
import type { TeamMemoryOverview, TeamVoice } from '@loomdesk/ipc/areas/memory'
import type { RecalledMemory } from './messageMemory.ts'
import { readEnvFlag } from './readEnvFlag.ts'
import { isActive, isAgentEntry, renderEntry, reviewTeamMemory, type TeamEntry } from './teamEntries.ts'
import {
  liesInRepository,
  listPeople,
  listTopics,
  personPath,
  readAllEntries,
  readTeamFile,
  resolveTeamMemoryDir,
  topicPath,
} from './teamFiles.ts'

/** What a person or the agent needs in common of a decision's sentence, for it to be about the same thing. */
const MIN_TERMS_TO_INTERRUPT = 3
/** How much of a decision goes with a message. */
const MAX_CLASH_CHARS = 4000
/** The shortest word that says what a text is about. The common words below do not either. */
const MIN_TERM_LENGTH = 5
const COMMON_WORDS = new Set(
  (
    'about after again because before being between could doing every first going might never other please should ' +
    'since still their there these thing things think those under until using where which while would write ' +
    'antes aunque cuando desde despues donde entre estas estos hacer hasta mientras mismo mucho porque puede quiero ' +
    'siempre sobre tambien tiene todas todos'
  ).split(' '),
)

export async function teamMemoryOverview(projectPath: string): Promise<TeamMemoryOverview> {
  const directory = resolveTeamMemoryDir(projectPath)
  const { active, superseded, conflicts } = reviewTeamMemory(await readAllEntries(directory))
  return {
    directory,
    people: await listPeople(directory),
    topics: await listTopics(directory),
    active,
    superseded,
    conflicts: conflicts.map((group) => group.map(toVoice)),
  }
}

/** Reviews the team memories of several projects, with the entries that speak of files which are gone. */
export async function reviewTeamMemories(projectPaths: readonly string[], { withCode = false } = {}) {
  const directories = new Set(projectPaths.map(resolveTeamMemoryDir).filter((directory) => existsSync(directory)))
  const reviews = await Promise.all(
    [...directories].map(async (directory) => {
      const root = resolve(directory, '..', '..')
      const existsInCode = (path: string) => existsSync(join(root, path))
      return reviewTeamMemory(await readAllEntries(directory), withCode ? { existsInCode } : {})
    }),
  )
  return {
    active: reviews.reduce((total, { active }) => total + active, 0),
    superseded: reviews.reduce((total, { superseded }) => total + superseded, 0),
    conflicts: reviews.flatMap(({ conflicts }) => conflicts),
    stale: reviews.flatMap(({ stale }) => stale),
  }
}

/** Reads what was said of a topic. Empty for one of which nobody has spoken. */
export async function teamMemoryTopic(projectPath: string, topic: string): Promise<{ topic: string; content: string }> {
  const teamDir = resolveTeamMemoryDir(projectPath)
  return { topic, content: await readTeamFile(teamDir, topicPath(teamDir, topic)) }
}

export async function teamMemoryPerson(projectPath: string, subject: string): Promise<string> {
  const teamDir = resolveTeamMemoryDir(projectPath)
  return readTeamFile(teamDir, personPath(teamDir, subject))
}

/** The variable that keeps agents from remembering anything of the team, whatever the settings say. */
const TEAM_MEMORY_DISABLE_ENV_VAR = 'LOOMDESK_DISABLE_TEAM_MEMORY'

/**
 * Finds the team's memory. Nothing while agents remember nothing of it. Without a choice they do where the repository
 * has one.
 */
export function resolveActiveTeamDir(projectPath: string, setting: boolean | undefined): string | undefined {
  const teamDir = resolveTeamMemoryDir(projectPath)
  const isThere = existsSync(teamDir)
  const isEnabled = !readEnvFlag(TEAM_MEMORY_DISABLE_ENV_VAR) && (setting ?? isThere)
  // Agents read there unasked, so a repository must not bring a link to other files in its place.
  return isEnabled && (!isThere || liesInRepository(teamDir)) ? teamDir : undefined
}

/** The newest decision or promise of the team that seems to be about the same as a text, so that nobody acts against it. */
export async function findClash(teamDir: string, intent: string): Promise<RecalledMemory | undefined> {
  const terms = tokenize(intent)
  if (terms.size < MIN_TERMS_TO_INTERRUPT) return undefined
  const binding = (await readAllEntries(teamDir)).filter(
    (entry) => isActive(entry) && (entry.kind === 'decision' || entry.kind === 'compromiso'),
  )
  const related = binding.filter(({ body }) => countMatchingTerms(body, terms) >= MIN_TERMS_TO_INTERRUPT)
  const [clash] = related.toSorted((a, b) => b.date.localeCompare(a.date))
  return (
    clash && {
      fileName: `${personPath(teamDir, clash.subject)}#${clash.date}-${clash.kind}`,
      text: truncateMiddleByChars(renderEntry(clash), MAX_CLASH_CHARS, TRUNCATE_MARKER_DEFAULT),
    }
  )
}

function countMatchingTerms(text: string, terms: ReadonlySet<string>): number {
  return [...tokenize(text)].filter((term) => terms.has(term)).length
}

function tokenize(text: string): Set<string> {
  const words =
    text
      .toLowerCase()
      .normalize('NFD')
      .replaceAll(/\p{M}/gu, '')
      .match(/[\p{L}\p{N}_]+/gu) ?? []
  return new Set(words.filter((word) => word.length >= MIN_TERM_LENGTH && !COMMON_WORDS.has(word)))
}

function toVoice(entry: TeamEntry): TeamVoice {
  const { subject, role, date, kind, body } = entry
  return { subject: isAgentEntry(entry) ? null : subject, ...(role && { role }), date, kind, body }
}
