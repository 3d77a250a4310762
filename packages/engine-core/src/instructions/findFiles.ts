import { type Dirent, lstatSync, readdirSync, realpathSync, type Stats, statSync } from 'node:fs'
import { basename, sep } from 'node:path'
import { formatError, type InstructionProblem, isPathInside } from '@loomdesk/engine-shared'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import { ChangeCache } from './changeCache.ts'

/** A file or a folder in which people keep instructions for agents. It need not exist. */
export interface Place {
  path: string
  /**
   * The project that brings it. Only what really lies in the project counts then: a link in a cloned repository could
   * lead to a private key, or to the whole disk.
   */
  project?: string
  /** The names of folders directly in it that hold something else. */
  except?: readonly string[]
  /** Other programs read it as well. Beyond name, description and text, its files say what holds for them. */
  isShared?: boolean
  /** It comes with the program, which replaces its files with each new version. */
  isManaged?: boolean
  /** What the file is called unless it says so itself. */
  name?: string
}

export interface FoundFile {
  place: Place
  /** By which people know it. */
  path: string
  /** Where it really lies. */
  realPath: string
  stats: Stats
}

/** What does not count, or not as a whole. */
export interface Refused extends Pick<FoundFile, 'path' | 'place'> {
  problem: InstructionProblem
}

interface Findings {
  files: FoundFile[]
  refused: Refused[]
}

/** Far more than people write. A whole program that lies there by mistake would hold up each message. */
const MAX_VISITS_PER_PLACE = 3_000

const NEVER_VISITED = new Set(['.git', 'node_modules'])

const folders = new ChangeCache<readonly Dirent[]>()

/** Folders that held a skill at the last look. As long as it is there, nothing else in them counts, and one look is enough. */
const skillFolders = new Set<string>()
const SKILL_ENDING = sep + 'SKILL.md'

/**
 * Finds the files whose names are wanted, in the order of the places and by name, at any depth. Each file counts once,
 * whatever links to it.
 */
export function findFiles(places: readonly Place[], isWanted: (name: string) => boolean): Findings {
  const findings: Findings = { files: [], refused: [] }
  const visited = new Set<string>()
  for (const place of places) searchPlace(place, isWanted, visited, findings)
  return findings
}

function searchPlace(
  place: Place,
  isWanted: (name: string) => boolean,
  visited: Set<string>,
  { files, refused }: Findings,
): void {
  const { path: start, project, except = [] } = place
  const projectPath = project === undefined ? undefined : findRealPath(project)
  let visits = 0

  const look = (path: string, realPath: string) => {
    if (projectPath !== undefined && !isPathInside(projectPath, realPath)) {
      refused.push({ place, path, problem: { reason: 'outside' } })
      return
    }
    if (visited.has(realPath) || visits > MAX_VISITS_PER_PLACE) return
    visited.add(realPath)
    visits += 1
    if (visits > MAX_VISITS_PER_PLACE) {
      refused.push({ place, path: start, problem: { reason: 'many' } })
      return
    }
    const skillStats = path === start ? undefined : statKnownSkill(realPath)
    if (skillStats) {
      const skill = realPath + SKILL_ENDING
      if (isWanted('SKILL.md') && !visited.has(skill)) {
        files.push({ place, path: path + SKILL_ENDING, realPath: skill, stats: skillStats })
      }
      visited.add(skill)
      return
    }
    const stats = statSync(realPath, { throwIfNoEntry: false })
    if (stats?.isFile() && isWanted(basename(path))) files.push({ place, path, realPath, stats })
    if (!stats?.isDirectory()) return
    for (const entry of folders.get(realPath, stats, () => listFolder(realPath, path === start))) {
      if (NEVER_VISITED.has(entry.name) || (path === start && except.includes(entry.name))) continue
      const entryPath = path + sep + entry.name
      if (entry.isSymbolicLink()) visit(entryPath)
      else if (entry.isDirectory() || isWanted(entry.name)) visit(entryPath, realPath + sep + entry.name)
    }
  }
  const visit = (path: string, realPath = findRealPath(path)) => {
    try {
      if (realPath !== undefined) look(path, realPath)
    } catch (error) {
      refused.push({ place, path, problem: { reason: 'unreadable', detail: formatError(error) } })
    }
  }
  visit(start)
}

/** Looks at the skill that a folder held the last time. Nothing when it held none, or no longer does. */
function statKnownSkill(folder: string): Stats | undefined {
  if (!skillFolders.has(folder)) return undefined
  const stats = lstatSync(folder + SKILL_ENDING, { throwIfNoEntry: false })
  if (stats?.isFile()) return stats
  skillFolders.delete(folder)
  return undefined
}

function findRealPath(path: string): string | undefined {
  try {
    return realpathSync.native(path)
  } catch (error) {
    // The file is missing, or unreadable for this user.
    if (hasErrorCode(error, 'ENOENT', 'ENOTDIR', 'ELOOP', 'EACCES')) return undefined
    throw error
  }
}

/** All that lies beside a skill belongs to it, such as examples of other skills. */
function listFolder(path: string, isPlace: boolean): readonly Dirent[] {
  const entries = readdirSync(path, { withFileTypes: true }).toSorted((a, b) => a.name.localeCompare(b.name))
  const skill = isPlace ? undefined : entries.find(({ name }) => name === 'SKILL.md')
  if (skill?.isFile()) skillFolders.add(path)
  return skill ? [skill] : entries
}
