import { createHash } from 'node:crypto'
import { readdirSync, readFileSync, realpathSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { formatError, type HookEvent, type InstructionProblem, isPathInside } from '@loomdesk/engine-shared'
import { ChangeCache, resolveHooksConfigSearchPaths, type SearchOptions } from '../instructions/index.ts'

export interface HookFile {
  name: string
  path: string
  event: HookEvent
  /** The folder of the project that brings it. The person's own have none. */
  project?: string
  /** Why it never runs. */
  problem?: InstructionProblem
}

export interface HookContent {
  text: string
  sha256: string
}

/** A hook has the name of its event, or of what it is told with it, in any spelling: "tool_call.sh", "preToolUse.py". */
const HOOK_CONFIG_FILE_EVENT_MAP: Readonly<Record<string, HookEvent>> = {
  agentstart: 'agent_start',
  taskstart: 'agent_start',
  agentresume: 'agent_resume',
  taskresume: 'agent_resume',
  promptsubmit: 'prompt_submit',
  userpromptsubmit: 'prompt_submit',
  toolcall: 'tool_call',
  pretooluse: 'tool_call',
  toolresult: 'tool_result',
  posttooluse: 'tool_result',
  toolfailure: 'tool_failure',
  agentend: 'agent_end',
  taskcomplete: 'agent_end',
  agenterror: 'agent_error',
  agentabort: 'agent_abort',
  taskcancel: 'agent_abort',
  sessionshutdown: 'session_shutdown',
}

/** What people call a file that is not to run, or that explains one. */
const NO_PROGRAM = /~$|\.(?:bak|disabled|json|md|off|old|orig|sample|txt)$/i

const MAX_PROJECT_HOOK_BYTES = 1024 * 1024

/** More would hold up each step of an agent. */
const MAX_HOOKS_PER_FOLDER = 100

const folders = new ChangeCache<readonly HookEntry[]>()
const sums = new ChangeCache<string>()

interface HookEntry extends Pick<HookFile, 'event' | 'name'> {
  isFile: boolean
}

/** Finds the hooks of the person and of their project, in the order of their paths, with those that cannot run. */
export function listHookConfigFiles(search: SearchOptions): HookFile[] {
  return resolveHooksConfigSearchPaths(search)
    .flatMap(({ path: folder, project }) => {
      const entries = listFolder(folder)
      const isOutside = entries.length > 0 && project !== undefined && !isReallyInside(project, folder)
      return entries.map(({ name, event, isFile }, index): HookFile => {
        const path = join(folder, name)
        const problem: InstructionProblem | undefined = isOutside
          ? { reason: 'outside' }
          : index >= MAX_HOOKS_PER_FOLDER
            ? { reason: 'many' }
            : findProblem(path, isFile, project !== undefined)
        return { name, path, event, ...(project && { project }), ...(problem && { problem }) }
      })
    })
    .toSorted((a, b) => a.path.localeCompare(b.path))
}

export function readHookContent({ path }: Pick<HookFile, 'path'>): HookContent {
  const bytes = readFileSync(path)
  return { text: bytes.toString('utf8'), sha256: createHash('sha256').update(bytes).digest('hex') }
}

/** The content's sum as it was when the file last changed. Whoever runs the file looks at its content again. */
export function readHookSum(file: Pick<HookFile, 'path'>): string {
  return sums.get(file.path, statSync(file.path), () => readHookContent(file).sha256)
}

function findHookEvent(fileName: string): HookEvent | undefined {
  if (NO_PROGRAM.test(fileName)) return undefined
  const [name = ''] = fileName.split('.')
  const key = name.toLowerCase().replaceAll(/[_-]/g, '')
  return Object.hasOwn(HOOK_CONFIG_FILE_EVENT_MAP, key) ? HOOK_CONFIG_FILE_EVENT_MAP[key] : undefined
}

/** Empty for a folder that is missing or closed to this person. The first one too many stands for all others. */
function listFolder(folder: string): readonly HookEntry[] {
  try {
    const stats = statSync(folder, { throwIfNoEntry: false })
    if (!stats?.isDirectory()) return []
    return folders.get(folder, stats, () =>
      readdirSync(folder, { withFileTypes: true })
        .flatMap((entry): HookEntry[] => {
          const event = findHookEvent(entry.name)
          return event && !entry.isDirectory() ? [{ name: entry.name, event, isFile: entry.isFile() }] : []
        })
        .slice(0, MAX_HOOKS_PER_FOLDER + 1),
    )
  } catch {
    return []
  }
}

function isReallyInside(project: string, folder: string): boolean {
  return isPathInside(realpathSync.native(project), realpathSync.native(folder))
}

function findProblem(path: string, isFile: boolean, isOfProject: boolean): InstructionProblem | undefined {
  if (!isFile) return { reason: 'noFile' }
  try {
    if (isOfProject && statSync(path).size > MAX_PROJECT_HOOK_BYTES) {
      return { reason: 'large', detail: `${MAX_PROJECT_HOOK_BYTES / 1024} KB` }
    }
    const needsWindows = /\.ps1$/i.test(path) && !readHookContent({ path }).text.startsWith('#!')
    return needsWindows && process.platform !== 'win32' ? { reason: 'windows' } : undefined
  } catch (error) {
    return { reason: 'unreadable', detail: formatError(error) }
  }
}
