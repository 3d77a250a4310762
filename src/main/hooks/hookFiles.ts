import { createHash } from 'node:crypto'
import { type Dirent, readdirSync, readFileSync, realpathSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { formatError, isPathInside } from '@loomdesk/engine-shared'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import type { HookEvent } from '@loomdesk/ipc/areas/hook'
import type { InstructionProblem } from '@loomdesk/ipc/areas/instructions'
import { resolveHooksConfigSearchPaths, type SearchOptions } from '../instructions/index.ts'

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

/** Finds the hooks of the person and of their project, in the order of their paths, with those that cannot run. */
export function listHookConfigFiles(search: SearchOptions): HookFile[] {
  return resolveHooksConfigSearchPaths(search)
    .flatMap(({ path: folder, project }) =>
      listFolder(folder).flatMap((entry): HookFile[] => {
        const event = findHookEvent(entry.name)
        if (!event || entry.isDirectory()) return []
        const path = join(folder, entry.name)
        const problem = findProblem(entry, folder, path, project)
        return [{ name: entry.name, path, event, ...(project && { project }), ...(problem && { problem }) }]
      }),
    )
    .toSorted((a, b) => a.path.localeCompare(b.path))
}

export function readHookContent({ path }: Pick<HookFile, 'path'>): HookContent {
  const bytes = readFileSync(path)
  return { text: bytes.toString('utf8'), sha256: createHash('sha256').update(bytes).digest('hex') }
}

function findHookEvent(fileName: string): HookEvent | undefined {
  if (NO_PROGRAM.test(fileName)) return undefined
  const [name = ''] = fileName.split('.')
  const key = name.toLowerCase().replaceAll(/[_-]/g, '')
  return Object.hasOwn(HOOK_CONFIG_FILE_EVENT_MAP, key) ? HOOK_CONFIG_FILE_EVENT_MAP[key] : undefined
}

/** Empty for a folder that is missing or closed to this person. */
function listFolder(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return []
  }
}

function findProblem(
  entry: Dirent,
  folder: string,
  path: string,
  project: string | undefined,
): InstructionProblem | undefined {
  if (!entry.isFile()) return { reason: 'noFile' }
  try {
    const needsWindows = /\.ps1$/i.test(entry.name) && !readHookContent({ path }).text.startsWith('#!')
    if (needsWindows && process.platform !== 'win32') return { reason: 'windows' }
    if (project === undefined) return undefined
    if (!isPathInside(realpathSync.native(project), realpathSync.native(folder))) return { reason: 'outside' }
    const isLarge = statSync(path).size > MAX_PROJECT_HOOK_BYTES
    return isLarge ? { reason: 'large', detail: `${MAX_PROJECT_HOOK_BYTES / 1024} KB` } : undefined
  } catch (error) {
    return hasErrorCode(error, 'ENOENT') ? undefined : { reason: 'unreadable', detail: formatError(error) }
  }
}
