import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readdir } from 'node:fs/promises'
import { dirname, join, resolve, sep } from 'node:path'
import { withFileLock, writeFileAtomic } from '@loomdesk/engine-shared/storage'
import { assertSafeMemoryPath } from './memoryPaths.ts'
import { readMemoryText } from './readMemoryText.ts'
import { toSlug } from './slug.ts'
import {
  isActive,
  isSameSubject,
  parseEntries,
  parseEntry,
  renderEntry,
  renderSuperseded,
  splitEntries,
  type TeamEntry,
} from './teamEntries.ts'

const TOPIC_EXPLANATION = 'Quién ha dicho qué sobre esto. El texto entero está en cada persona.'

/** In the checkout that holds the project, so that it travels with the code. It ends with a separator. */
export function resolveTeamMemoryDir(projectPath: string): string {
  let root = resolve(projectPath)
  for (let folder = root; dirname(folder) !== folder; folder = dirname(folder)) {
    if (!existsSync(join(folder, '.git'))) continue
    root = folder
    break
  }
  return join(root, '.tarvo', 'team-memory') + sep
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
  const people = await listNames(teamDir, 'personas')
  const texts = await Promise.all(people.map((name) => readMemoryText(join(teamDir, 'personas', `${name}.md`))))
  return texts.flatMap(parseEntries)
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

/** A name that has none of the letters of a slug gets a name of its own all the same. */
function toFileName(name: string): string {
  return `${toSlug(name) || createHash('sha256').update(name.trim()).digest('hex').slice(0, 12)}.md`
}

function markSuperseded(piece: string, date: string): string {
  const [text = '', ...correction] = piece.split(/^(?=_Corregida por )/m)
  return [text.trimEnd(), renderSuperseded(date), ...correction].join('\n\n')
}

async function changeFile(teamDir: string, path: string, change: (content: string) => string): Promise<void> {
  // A repository may bring a link in the place of the folder.
  assertSafeMemoryPath(path, resolve(teamDir, '..', '..'))
  await mkdir(dirname(path), { recursive: true })
  await withFileLock(path, async () => {
    writeFileAtomic(path, `${change(await readMemoryText(path)).trim()}\n`)
  })
}

async function listNames(teamDir: string, folder: string): Promise<string[]> {
  const names = await readdir(join(teamDir, folder)).catch(() => [])
  return names
    .filter((name) => name.endsWith('.md'))
    .map((name) => name.slice(0, -'.md'.length))
    .toSorted()
}
