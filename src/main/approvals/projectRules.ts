import { createHash } from 'node:crypto'
import { readFileSync, statSync } from 'node:fs'
import { isAbsolute, join } from 'node:path'
import { formatError, isRecord } from '@loomdesk/engine-shared'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import type { Brought } from '../confirmations/index.ts'

/** The rules that a project brings along, in the project's folder. */
export const PROJECT_RULES_FILE = join('.tarvo', 'permissions.json')

export interface ProjectRules {
  /** Texts of path rules. */
  rules: string[]
  /** Folders that may be read. */
  read: string[]
  /** Folders that may be read and written. */
  write: string[]
  /** Why the file counts only in part, or not at all. */
  errors: string[]
  /** The digest of the content. Absent without a file. */
  sha256?: string
}

/** Takes from the project's rules file what can be understood. A project need not have one. */
export function readProjectRules(projectPath: string): ProjectRules {
  const rules: ProjectRules = { rules: [], read: [], write: [], errors: [] }
  try {
    const path = join(projectPath, PROJECT_RULES_FILE)
    // A cloned project may bring a link to a device that never ends.
    if (!statSync(path).isFile()) throw new Error(`${path} is no file.`)
    const bytes = readFileSync(path)
    rules.sha256 = createHash('sha256').update(bytes).digest('hex')
    const content: unknown = JSON.parse(bytes.toString('utf8'))
    if (!isRecord(content)) throw new Error('The file must hold a JSON object.')
    rules.rules = takeTexts(content, 'reglas', rules.errors)
    rules.read = takeFolders(content, 'leer', rules.errors)
    rules.write = takeFolders(content, 'escribir', rules.errors)
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT', 'ENOTDIR')) rules.errors.push(formatError(error))
  }
  return rules
}

function takeTexts(content: Record<string, unknown>, key: string, errors: string[]): string[] {
  const value = content[key] ?? []
  const texts = Array.isArray(value) ? value.filter((item) => typeof item === 'string') : []
  if (!Array.isArray(value) || texts.length < value.length) errors.push(`"${key}" must be a list of texts.`)
  return texts
}

function takeFolders(content: Record<string, unknown>, key: string, errors: string[]): string[] {
  const folders = takeTexts(content, key, errors)
  const absolute = folders.filter((folder) => isAbsolute(folder))
  if (absolute.length < folders.length) errors.push(`"${key}" must hold absolute paths.`)
  return absolute
}

/** What the person confirms before the file may widen the access of agents. A worktree holds the same. */
export function describeProjectRules(projectPath: string, sha256: string): Brought {
  return { kind: 'permissions', project: projectPath, path: PROJECT_RULES_FILE, sha256 }
}
