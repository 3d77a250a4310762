import { readFileSync, realpathSync, statSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { formatError, isPathInside } from '@loomdesk/engine-shared'
import type { Command } from './commandCatalogue.ts'
import { parseInstructions } from './parseInstructions.ts'
import type { SkillResource } from './skillSettings.ts'

const RESOURCE_BUDGET_CHARS = 32_000

/** What an agent reads for a command: its text, and behind it what was typed with it. */
export function writeCommandText(command: Command, typed: string): string {
  const text = readCommandText(command)
  const parts = command.kind === 'workflow' ? [text] : [describeSkill(command), text, ...writeResources(command)]
  return [...parts, typed.trim()].filter(Boolean).join('\n\n')
}

/** The text of its file, without the head. */
export function readCommandText({ kind, realPath, name }: Command): string {
  return parseInstructions(kind, readFileSync(realPath, 'utf8'), name).text
}

function describeSkill({ name, realPath }: Command): string {
  return `--- Skill: ${name} ---\nThe files that it names lie in ${dirname(realPath)}`
}

function writeResources(skill: Command): string[] {
  if (!skill.resources?.length) return []
  const { resources, loadedChars, truncated } = loadResources(skill)
  return [
    `Selected skill resources (${loadedChars}/${RESOURCE_BUDGET_CHARS} chars; truncated=${truncated}):`,
    ...resources.map(({ kind, path, content, chars }) => `--- ${kind}: ${path} (${chars} chars) ---\n${content}`),
  ]
}

interface LoadedResource extends SkillResource {
  content: string
  chars: number
}

/** Reads the files that go along with a skill, as far as they fit. One that does not fit keeps no smaller one away. */
export function loadResources({ id, realPath, resources = [] }: Command, budgetChars = RESOURCE_BUDGET_CHARS) {
  const folder = dirname(realPath)
  const loaded: LoadedResource[] = []
  let loadedChars = 0
  for (const { kind, path } of resources) {
    const file = findResource(id, folder, path)
    // A character takes at most three bytes of UTF-8 for each unit of its length.
    const content = statSync(file).size > 3 * budgetChars ? undefined : readFileSync(file, 'utf8')
    if (content === undefined || loadedChars + content.length > budgetChars) continue
    loadedChars += content.length
    loaded.push({ kind, path, content, chars: content.length })
  }
  return { resources: loaded, loadedChars, truncated: loaded.length < resources.length }
}

function findResource(id: string, folder: string, path: string): string {
  let file: string
  try {
    file = realpathSync.native(resolve(folder, path))
  } catch (error) {
    throw new Error(`Skill '${id}' resource '${path}' is unavailable: ${formatError(error)}`, { cause: error })
  }
  if (!isPathInside(folder, file)) throw new Error(`Skill '${id}' resource '${path}' escapes its skill directory.`)
  if (!statSync(file).isFile()) throw new Error(`Skill '${id}' resource '${path}' is not a regular file.`)
  return file
}
