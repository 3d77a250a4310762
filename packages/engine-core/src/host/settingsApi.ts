import { basename } from 'node:path'
import type { InstructionProblem } from '@loomdesk/engine-shared'
import { type FileReading, toCommandId, toggleSkill, type UserInstructions } from '../instructions/index.ts'

/** Something that people or their project have written for agents. */
interface SettingItem {
  kind: 'rule' | 'skill' | 'workflow'
  /** Of a skill or workflow what is typed behind the slash, of a rule its path. */
  id: string
  name: string
  description?: string
  path: string
  source: 'global' | 'workspace'
  enabled: boolean
  problem?: InstructionProblem
}

interface SettingsPlace {
  /** Without it, there are the person's own alone. */
  workspaceRoot?: string
}

interface SkillChoice extends SettingsPlace {
  id?: string
  path?: string
  name?: string
  enabled: boolean
}

/** Shows what agents are told beside their tasks, and switches skills. */
export class SettingsApi {
  readonly #instructions: UserInstructions

  constructor(instructions: UserInstructions) {
    this.#instructions = instructions
  }

  /** Those of the workspace come first, each kind of place by name. */
  async list({ workspaceRoot }: SettingsPlace = {}): Promise<SettingItem[]> {
    const { rules, commands } = this.#instructions
    const { projectText, rules: ruleFiles, refused } = rules.list(workspaceRoot)
    const text = projectText && { ...projectText, content: undefined }
    const listing = commands.list(workspaceRoot)
    return toSorted([
      ...[...(text ? [text] : []), ...ruleFiles, ...refused].map((file) => describe('rule', file)),
      ...listing.files.map((file) => describe(file.kind, file)),
      ...listing.refused.map((file) => describe('skill', file)),
    ])
  }

  /** Switches a skill in its own file. Answers how it stands now. */
  async toggle({ id, path, name, enabled, workspaceRoot }: SkillChoice): Promise<SettingItem> {
    const { files } = this.#instructions.commands.list(workspaceRoot)
    const skills = files.filter(({ kind }) => kind === 'skill').map((file) => describe('skill', file))
    const skill =
      skills.find((item) => item.id === id) ??
      skills.find((item) => item.path === path || item.name === name || item.id === name)
    if (!skill) throw new Error(`There is no skill "${id ?? name ?? path}".`)
    toggleSkill(files, skill.path, enabled)
    return { ...skill, enabled }
  }
}

type Described = FileReading<{ name: string; description?: string; disabled: boolean }>

function describe(kind: SettingItem['kind'], { path, place, content, problem }: Described): SettingItem {
  const name = content?.name ?? basename(path)
  return {
    kind,
    id: kind === 'rule' ? path : toCommandId(name),
    name,
    ...(content?.description && { description: content.description }),
    path,
    source: place.project === undefined ? 'global' : 'workspace',
    enabled: content?.disabled !== true,
    ...(problem && { problem }),
  }
}

function toSorted(items: readonly SettingItem[]): SettingItem[] {
  const rank = ({ source }: SettingItem) => (source === 'workspace' ? 0 : 1)
  return items.toSorted((a, b) => rank(a) - rank(b) || a.name.localeCompare(b.name))
}
