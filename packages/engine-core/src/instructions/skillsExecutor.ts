/*
 * Turns a skill's name and arguments into the text that an agent reads. The folder is asked for
 * anew at each call, so a change of folder counts from the next one. A name has to lead to exactly
 * one enabled skill, and otherwise the call rejects with a message that says what can be used.
 */
import type { SkillsExecutor } from '../tools/index.ts'
import { type Command, type CommandCatalogue, findCommands } from './commandCatalogue.ts'
import { writeCommandText } from './commandText.ts'

/** Gives agents the skills of the person and of a project. */
export function createSkillsExecutor(catalogue: CommandCatalogue, getFolder: () => string | undefined): SkillsExecutor {
  const execute = async (skill: string, args = '') =>
    writeCommandText(findSkill(catalogue.list(getFolder()).skills, skill), args)
  // A getter, so each access lists the skills anew. It is not enumerable, so a spread or
  // `Object.assign` would lose it.
  return Object.defineProperty(execute, 'configuredSkills', { get: () => catalogue.listRecentSkills(getFolder()) })
}

const listIds = (skills: readonly Command[]) => skills.map(({ id }) => id).join(', ')
const nameAll = (skills: readonly Command[]) => skills.map(({ name }) => name).join(', ')

function findSkill(skills: readonly Command[], name: string): Command {
  if (name.trim().replace(/^\/+/, '') === '') throw new Error('Missing skill name.')
  const found = findCommands(skills, name)
  const enabled = found.filter(({ disabled }) => !disabled)
  // Disabled matches count only when no enabled one is there: of one enabled and one disabled
  // match, the enabled one is returned without ambiguity.
  const [first] = enabled.length > 0 ? enabled : found
  if (!first) {
    const available = nameAll(skills.filter(({ disabled }) => !disabled))
    const help = available === '' ? 'No skills are currently available.' : `Available skills: ${available}`
    throw new Error(`Skill "${name}" not found. ${help}`)
  }
  if (enabled.length > 1) throw new Error(`Skill "${name}" is ambiguous. Use one of: ${listIds(enabled)}`)
  if (enabled.length === 1) return first
  if (found.length === 1) throw new Error(`Skill "${first.name}" is configured but disabled.`)
  throw new Error(`Skill "${name}" is ambiguous, and all matches are disabled: ${listIds(found)}`)
}
