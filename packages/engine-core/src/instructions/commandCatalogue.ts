import { dirname, sep } from 'node:path'
import { findFiles, type FoundFile, type Place, type Refused } from './findFiles.ts'
import { type FileReading, InstructionFiles } from './instructionFiles.ts'
import { type Instructions, parseInstructions } from './parseInstructions.ts'
import {
  type InstructionHome,
  resolveSkillsConfigSearchPaths,
  resolveWorkflowsConfigSearchPaths,
  type SearchOptions,
} from './searchPaths.ts'
import { readSkillSettings, type SkillSettings } from './skillSettings.ts'

/** Each is read only when it is used. */
const MAX_BYTES = 1024 * 1024

/** All names go with each request. */
const MAX_NAME_LENGTH = 100

type Head = Omit<Instructions, 'frontmatter' | 'text'> & SkillSettings

/** Something that people type behind a slash, and agents find by themselves when it is a skill. */
export interface Command extends Head, Pick<FoundFile, 'realPath'> {
  kind: 'skill' | 'workflow'
  /** What is typed. */
  id: string
  /** Who brings it. What is managed comes with the program. */
  source: 'managed' | 'project' | 'user'
}

export interface CommandListing {
  /** What people can type, by id. */
  commands: readonly Command[]
  /** What agents can take up, by id: also what nobody can type, since a command has its name. */
  skills: readonly Command[]
  files: readonly CommandFile[]
  refused: readonly Refused[]
}

export interface CommandFile extends FileReading<Head> {
  kind: Command['kind']
  /** Another one of that name counts in its place. */
  isHidden: boolean
}

interface Needs extends InstructionHome {
  /** What people type for the application itself. No skill of the same name takes its place. */
  builtinIds: ReadonlySet<string>
  /** The folder of skills that come with the program. Those of people and projects count before them. */
  managedDirectory?: string | undefined
}

/** The skills and commands of people and their projects. Each look at them finds what the folders hold now. */
export class CommandCatalogue {
  readonly #home: Needs
  readonly #skills = new InstructionFiles((text, name, place) => readHead('skill', text, name, place))
  readonly #workflows = new InstructionFiles((text, name, place) => readHead('workflow', text, name, place))
  readonly #recentSkills = new Map<string | undefined, readonly Command[]>()
  #ownFolders: readonly string[] | undefined

  constructor(home: Needs) {
    this.#home = home
  }

  list(workspacePath?: string): CommandListing {
    const { builtinIds, homeDir, managedDirectory } = this.#home
    const listPlaces = (resolvePlaces: (options: SearchOptions) => Place[]) =>
      this.#home.isIsolated() ? [] : resolvePlaces({ homeDir, workspacePath })
    const managed = managedDirectory === undefined ? [] : [{ path: managedDirectory, isManaged: true }]
    const skills = findFiles([...listPlaces(resolveSkillsConfigSearchPaths), ...managed], (name) => name === 'SKILL.md')
    const workflows = findFiles(listPlaces(resolveWorkflowsConfigSearchPaths), (name) =>
      /\.(?:md|markdown)$/i.test(name),
    )
    const read = [
      ...workflows.files.map((file) => ({
        kind: 'workflow' as const,
        file,
        reading: this.#workflows.read(file, MAX_BYTES),
      })),
      ...skills.files.map((file) => ({ kind: 'skill' as const, file, reading: this.#skills.read(file, MAX_BYTES) })),
    ]
    const commands = new Map<string, Command>()
    const usable = new Map<string, Command>()
    const files: CommandFile[] = []
    for (const { kind, file, reading } of read.toSorted((a, b) => rankOf(a.file) - rankOf(b.file))) {
      const { content } = reading
      const id = content && toCommandId(content.name)
      const command =
        content && id ? { ...content, kind, id, source: sourceOf(file), realPath: file.realPath } : undefined
      const isTyped = command && !builtinIds.has(command.id) && !counts(commands.get(command.id))
      const isUsable = command?.kind === 'skill' && !usable.has(command.id)
      if (isTyped) commands.set(command.id, command)
      if (isUsable) usable.set(command.id, command)
      files.push({ ...reading, kind, isHidden: command !== undefined && !isTyped && !isUsable })
    }
    this.#ownFolders = listOwnFolders(skills.files)
    const listing = { commands: sortById(commands), skills: sortById(usable), files }
    this.#recentSkills.set(workspacePath, listing.skills)
    return { ...listing, refused: [...workflows.refused, ...skills.refused] }
  }

  /** What the last look has found. A turn looks once, and each of its requests asks. */
  listRecentSkills(workspacePath: string | undefined): readonly Command[] {
    return this.#recentSkills.get(workspacePath) ?? this.list(workspacePath).skills
  }

  /** The folders of the person's own skills, as they were found last. */
  listOwnSkillFolders(): readonly string[] {
    if (!this.#ownFolders) this.list()
    return this.#ownFolders ?? []
  }
}

/** What other programs read as well stays as it is, and so does what cannot be read or comes with the program. */
export function canSwitch({ kind, place, content }: CommandFile): boolean {
  return kind === 'skill' && content !== undefined && !place.isShared && !place.isManaged
}

/** Finds what is meant by a name, with or without its slash and the name of its owner. Several fit where the name is unclear. */
export function findCommands(commands: readonly Command[], name: string): readonly Command[] {
  const id = toCommandId(name.trim().replace(/^\/+/, ''))
  if (id === '') return []
  const exact = commands.filter((command) => command.id === id)
  const bareId = id.slice(id.lastIndexOf(':') + 1)
  return exact.length > 0 ? exact : commands.filter((command) => `:${command.id}`.endsWith(`:${bareId}`))
}

/** Whether two names may mean the same skill. One without an owner means that of any. */
export function isSameSkill(name: string, other: string): boolean {
  const ids = [name, other].map((one) => toCommandId(one.trim().replace(/^\/+/, '')))
  const [id, otherId] = ids.every((one) => one.includes(':'))
    ? ids
    : ids.map((one) => one.slice(one.lastIndexOf(':') + 1))
  return id === otherId
}

/** Whether a command keeps its name from others. One that is switched off leaves it to them. */
function counts(command: Command | undefined): boolean {
  return command !== undefined && !(command.kind === 'workflow' && command.disabled)
}

function sortById(commands: ReadonlyMap<string, Command>): readonly Command[] {
  return [...commands.values()].toSorted((a, b) => a.id.localeCompare(b.id))
}

export function toCommandId(name: string): string {
  return name.trim().toLowerCase().replaceAll(/\s+/g, '-')
}

function readHead(kind: Command['kind'], content: string, fallbackName: string, { isShared }: Place): Head {
  const { text: _, frontmatter, disabled, ...head } = parseInstructions(kind, content, fallbackName)
  if (head.name.length > MAX_NAME_LENGTH) throw new Error(`The name is longer than ${MAX_NAME_LENGTH} characters.`)
  if (kind === 'workflow') return { ...head, disabled }
  return isShared ? { ...head, disabled: false } : { ...head, disabled, ...readSkillSettings(frontmatter) }
}

function sourceOf({ place }: FoundFile): Command['source'] {
  if (place.isManaged) return 'managed'
  return place.project === undefined ? 'user' : 'project'
}

/** Of equal names the first counts. */
function rankOf(file: FoundFile): number {
  return ['user', 'project', 'managed'].indexOf(sourceOf(file))
}

/** A link may lead from the folder of all skills to one that lies elsewhere. */
function listOwnFolders(skills: readonly FoundFile[]): readonly string[] {
  const own = skills.filter(({ place }) => place.project === undefined)
  return [
    ...new Set(
      own.map(({ place, realPath }) => (realPath.startsWith(place.path + sep) ? place.path : dirname(realPath))),
    ),
  ]
}
