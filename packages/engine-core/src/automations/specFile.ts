import { createHash } from 'node:crypto'
import { readdir, readFile, stat } from 'node:fs/promises'
import { basename, join, resolve } from 'node:path'
import { isRecord, type JsonObject } from '@loomdesk/engine-shared'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import { parse } from 'yaml'
import type { CronSpec } from './cronRecords.ts'
import { readSpec } from './hubSchedule.ts'
import { slugifyCronSpecName } from './specFields.ts'
import { metadataValue } from './specMetadata.ts'

/** Whose automations are meant. */
export interface CronSpecsLocation {
  /** Of the application. No project's folder: a cloned repository would bring work that starts itself. */
  dataDir: string
  /** In place of all that follows. */
  cronSpecsDir?: string
  /** The automations of one project. The person's own when absent. */
  scope?: 'workspace'
  workspaceRoot?: string
}

/** What may stand at the head of a file. The text below it is the prompt. */
const FILE_FIELDS = [
  'name description cronPattern eventType timezone dst endsAt scheduleText scheduleLabel workspaceRoot environmentId cwd',
  'providerId modelId mode systemPrompt maxIterations timeoutSeconds maxParallel enabled tags tools extensions',
  'eventFilters dedupeWindowSeconds cooldownSeconds debounceSeconds misfire catchUp catchUpLimit overlap',
  'concurrencyScope maxConcurrent retryMaxAttempts retryBaseDelayMs retryMaxDelayMs targetIdempotent criticality',
  'notesDirectory source runtimeOptions webhookEnabled metadata',
].flatMap((names) => names.split(' '))

const MAX_FILE_BYTES = 1_000_000

/** The folder that holds the files of automations. */
export function resolveCronSpecsDir({ dataDir, cronSpecsDir, scope, workspaceRoot }: CronSpecsLocation): string {
  if (cronSpecsDir?.trim()) return cronSpecsDir.trim()
  if (scope !== 'workspace') return join(dataDir, 'automations')
  if (!workspaceRoot?.trim()) throw new Error('workspaceRoot is required for workspace cron scope')
  const root = resolve(workspaceRoot.trim())
  const hash = createHash('sha256').update(root).digest('hex').slice(0, 16)
  return join(dataDir, 'project-automations', `${slugifyCronSpecName(basename(root))}-${hash}`)
}

/** Finds the files of automations in a folder and below. The folders that cannot be read are added to `unreadable`. */
export async function walk(dir: string, unreadable: string[] = []): Promise<string[]> {
  const files: string[] = []
  const folders = [dir]
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    for (const entry of await listFolder(folder, unreadable)) {
      const path = `${folder}/${entry.name}`
      if (entry.isDirectory() && entry.name !== 'reports') folders.push(path)
      else if (entry.isFile() && entry.name.endsWith('.md')) files.push(path)
    }
  }
  return files
}

/** Nothing for a file that an editor has just emptied, to write it anew. */
export async function readSpecFile(path: string): Promise<string | undefined> {
  const { size } = await stat(path)
  if (size > MAX_FILE_BYTES) throw new Error(`The file is larger than ${MAX_FILE_BYTES / 1_000_000} MB.`)
  const text = new TextDecoder().decode(await readFile(path))
  return text.trim() === '' ? undefined : text
}

/** Throws what is wrong with the file. The others are what holds beside what it says. */
export function parseSpecFile(text: string, path: string, others: JsonObject = {}): CronSpec {
  const { frontmatter = '', body } = splitFrontmatter(text)
  const fields = parseHead(frontmatter) ?? {}
  if (!isRecord(fields)) throw new Error('The head of the file has to name fields, such as "cronPattern: 0 9 * * 1-5".')
  const unknown = Object.keys(fields).filter((field) => !FILE_FIELDS.includes(field))
  if (unknown.length > 0) throw new Error(`unknown field(s): ${unknown.join(', ')}`)
  const spec = readSpec({
    name: basename(path, '.md'),
    environmentId: 'local',
    ...others,
    ...fields,
    prompt: body.trim(),
  })
  if (spec.workspaceRoot === undefined) throw new Error('workspaceRoot is required for schedules')
  const hasOtherWork = metadataValue(spec.metadata, ['workflow'], ['target']) !== undefined
  if (!spec.prompt && !hasOtherWork) throw new Error('The text below the head is missing, which says what to do.')
  return spec
}

function parseHead(frontmatter: string): unknown {
  try {
    return parse(frontmatter, { logLevel: 'error' })
  } catch (error) {
    // Many patterns begin with one, which stands for something else in YAML.
    if (!/^\w+:\s*\*/m.test(frontmatter)) throw error
    const example = 'cronPattern: "*/5 * * * *"'
    throw new Error(`What begins with * has to stand in quotes, such as ${example}.`, { cause: error })
  }
}

/** The block between a first line of three hyphens and the next line that begins with them, and the text after it. */
export function splitFrontmatter(raw: string): { frontmatter?: string; body: string } {
  const text = raw.replaceAll('\r\n', '\n')
  const start = '---\n'.length
  const end = text.startsWith('---\n') ? text.indexOf('\n---', start) : -1
  if (end === -1) return { body: raw }
  return { frontmatter: text.slice(start, end), body: text.slice(end + '\n---'.length).replace(/^\n/, '') }
}

async function listFolder(folder: string, unreadable: string[]) {
  try {
    return await readdir(folder, { withFileTypes: true })
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT', 'ENOTDIR')) unreadable.push(folder)
    return []
  }
}
