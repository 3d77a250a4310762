import { createHash } from 'node:crypto'
import { existsSync, realpathSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { basename, dirname, extname, join, resolve, sep } from 'node:path'
import { findFiles, type FoundFile } from '@loomdesk/engine-core/instructions'
import { isPathInside } from '@loomdesk/engine-shared'
import { withFileLock, writeFileAtomic } from '@loomdesk/engine-shared/storage'
import { CATEGORIES_FILE, MAX_CATEGORIES_BYTES, type MemoryCategory, parseCategoriesFile } from './memoryCategories.ts'
import { assertSafeMemoryPath } from './memoryPaths.ts'
import { readMemoryText } from './readMemoryText.ts'
import { toSlug } from '../../shared/slug.ts'
import {
  isActive,
  isSameSubject,
  parseEntries,
  parseEntry,
  parseProfile,
  renderEntry,
  renderSuperseded,
  splitEntries,
  type TeamEntry,
} from './teamEntries.ts'

/**
 * How much is read of what a team has said, which happens with each message. Large files that would go beyond it do not
 * count.
 */
const MAX_ENTRIES_BYTES = 1024 * 1024
const MAX_HEADER_BYTES = 4096

const TOPIC_EXPLANATION = 'Quién ha dicho qué sobre esto. El texto entero está en cada persona.'

/**
 * Finds the team's memory in the checkout that holds the project, where it travels with the code. It ends with a
 * separator.
 */
export function resolveTeamMemoryDir(projectPath: string): string {
  let root = resolve(projectPath)
  for (let folder = root; dirname(folder) !== folder; folder = dirname(folder)) {
    if (!existsSync(join(folder, '.git'))) continue
    root = folder
    break
  }
  return join(root, '.tarvo', 'team-memory') + sep
}

/** Whether the memory lies in its repository, and no link leads elsewhere. The folder must exist. */
export function liesInRepository(teamDir: string): boolean {
  return isPathInside(realpathSync.native(findRepository(teamDir)), realpathSync.native(teamDir))
}

/** Adds what a person holds now. What they held before of that kind stays as history, and so does all else in their file. */
export async function appendEntry(teamDir: string, entry: TeamEntry): Promise<void> {
  const text = renderEntry(entry)
  const path = personPath(teamDir, entry.subject)
  await changeFile(teamDir, path, (content) => {
    const [header = '', ...pieces] = splitEntries(content)
    const earlier = pieces.map((piece) => {
      const held = parseEntry(piece)
      const isReplaced = held && isActive(held) && held.kind === entry.kind && isSameSubject(held, entry)
      return isReplaced ? markSuperseded(piece, entry.date) : piece
    })
    const name = header.trim() === '' ? `# ${entry.subject.trim()}` : header
    return [name, ...earlier, text].map((piece) => piece.trimEnd()).join('\n\n')
  })
}

/** Says in a topic's file who has spoken of it, in one line a person. */
export async function upsertTopicPointer(teamDir: string, topic: string, { subject, role, date, body }: TeamEntry) {
  const file = `../personas/${toFileName(subject)}`
  const [hook = ''] = body.trim().split('\n', 1)
  const pointer = `- [${subject.trim()}](${file})${role ? ` (${role.trim()})` : ''} · ${date} — ${hook}`
  await changeFile(teamDir, topicPath(teamDir, topic), (content) => {
    const lines = content.replace(`${TOPIC_EXPLANATION}\n\n`, '').trimEnd().split('\n')
    const place = lines.findIndex(
      (line) => line.startsWith('- ') && line.includes(`](${file})`) && line.includes(subject.trim()),
    )
    const pointers = place === -1 ? [...lines, pointer] : lines.with(place, pointer)
    const hasHeading = lines.some((line) => line.startsWith('# '))
    const heading = hasHeading ? [] : [`# ${topic.trim()}`, '', TOPIC_EXPLANATION]
    return [...heading, ...pointers].join('\n')
  })
}

/** What everybody has said, in the order of their files. */
export async function readAllEntries(teamDir: string): Promise<TeamEntry[]> {
  let room = MAX_ENTRIES_BYTES
  const texts: Promise<string>[] = []
  for (const { realPath, stats } of findTeamFiles(teamDir, 'personas')) {
    if (stats.size > room) continue
    room -= stats.size
    texts.push(readMemoryText(realPath, stats.size))
  }
  return (await Promise.all(texts)).flatMap(parseEntries)
}

/** The subjects into which the team's memory is parted. */
export async function readTeamCategories(teamDir: string): Promise<MemoryCategory[]> {
  return parseCategoriesFile(await readTeamFile(teamDir, join(teamDir, CATEGORIES_FILE), MAX_CATEGORIES_BYTES))
}

/** Reads a file of the team's memory. Empty for one that is not there, or lies elsewhere. */
export async function readTeamFile(teamDir: string, path: string, maxBytes?: number): Promise<string> {
  const [file] = findTeamFiles(teamDir, path)
  return file ? readMemoryText(file.realPath, maxBytes) : ''
}

export function listPeople(teamDir: string): Promise<string[]> {
  return listNames(teamDir, 'personas')
}

export function listTopics(teamDir: string): Promise<string[]> {
  return listNames(teamDir, 'temas')
}

export function personPath(teamDir: string, subject: string): string {
  return join(teamDir, 'personas', toFileName(subject))
}

export function topicPath(teamDir: string, topic: string): string {
  return join(teamDir, 'temas', toFileName(topic))
}

/** Makes a file's name for a person or a topic, also where a slug would have no letters. */
function toFileName(name: string): string {
  return `${toSlug(name) || createHash('sha256').update(name.trim()).digest('hex').slice(0, 12)}.md`
}

function markSuperseded(piece: string, date: string): string {
  const [text = '', ...correction] = piece.split(/^(?=_Corregida por )/m)
  return [text.trimEnd(), renderSuperseded(date), ...correction].join('\n\n')
}

async function changeFile(teamDir: string, path: string, change: (content: string) => string): Promise<void> {
  // A repository may bring a link in the place of the folder.
  assertSafeMemoryPath(path, findRepository(teamDir))
  await mkdir(dirname(path), { recursive: true })
  await withFileLock(path, async () => {
    writeFileAtomic(path, `${change(await readMemoryText(path)).trim()}\n`)
  })
}

/** Lists the names that the files give themselves, where these lead back to them. */
function listNames(teamDir: string, folder: string): Promise<string[]> {
  return Promise.all(
    findTeamFiles(teamDir, folder).map(async ({ path, realPath }) => {
      const [header = ''] = splitEntries(await readMemoryText(realPath, MAX_HEADER_BYTES))
      const name = parseProfile(header)?.subject
      return name !== undefined && toFileName(name) === basename(path) ? name : basename(path, extname(path))
    }),
  )
}

/**
 * Finds a file, or those directly in a folder. The repository brings them, so a link that leads out of it does not
 * count.
 */
function findTeamFiles(teamDir: string, place: string): FoundFile[] {
  const path = resolve(teamDir, place)
  const { files } = findFiles([{ path, project: findRepository(teamDir) }], (name) => name.endsWith('.md'))
  return files.filter((file) => file.path === path || dirname(file.path) === path)
}

/** The checkout that holds the team's memory. */
function findRepository(teamDir: string): string {
  return resolve(teamDir, '..', '..')
}
