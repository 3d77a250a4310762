import { readFileSync, realpathSync, statSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { formatError, isPathInside } from '@loomdesk/engine-shared'
import type { Command } from './commandCatalogue.ts'
import { parseInstructions } from './parseInstructions.ts'

const RESOURCE_BUDGET_CHARS = 32_000

/** What an agent reads for a command: its text, and behind it what was typed with it. */
export function writeCommandText(command: Command, typed: string): string {
  const { text } = parseInstructions(command.kind, readFileSync(command.realPath, 'utf8'), command.name)
  const parts = command.kind === 'workflow' ? [text] : [describeSkill(command), text, ...loadResources(command)]
  return [...parts, typed.trim()].filter(Boolean).join('\n\n')
}

function describeSkill({ name, realPath }: Command): string {
  return `--- Skill: ${name} ---\nThe files that it names lie in ${dirname(realPath)}`
}

function loadResources({ id, realPath, resources = [] }: Command): string[] {
  if (resources.length === 0) return []
  const folder = dirname(realPath)
  const blocks: string[] = []
  let loaded = 0
  let truncated = false
  for (const { kind, path } of resources) {
    const file = findResource(id, folder, path)
    // A character takes at most three bytes of UTF-8 for each unit of its length.
    const content = statSync(file).size > 3 * RESOURCE_BUDGET_CHARS ? undefined : readFileSync(file, 'utf8')
    if (content === undefined || loaded + content.length > RESOURCE_BUDGET_CHARS) {
      truncated = true
      continue
    }
    loaded += content.length
    blocks.push(`--- ${kind}: ${path} (${content.length} chars) ---\n${content}`)
  }
  return [`Selected skill resources (${loaded}/${RESOURCE_BUDGET_CHARS} chars; truncated=${truncated}):`, ...blocks]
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
