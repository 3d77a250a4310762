import type { EditEvent, ToolEvent, ToolState } from './chatEvent.ts'

/** What came of a block of work. */
interface WorkResult {
  files: ChangedFile[]
  /** How many commands have run. */
  commands: number
  /** How the last step ended, unless it went well. What failed on the way has been overcome. */
  ending?: WorkEnding
}

export type WorkEnding = 'failed' | 'denied' | 'stopped'

export interface ChangedFile {
  path: string
  additions: number
  deletions: number
  edits: EditEvent[]
}

export function summarizeWork(calls: readonly ToolEvent[]): WorkResult {
  const files = new Map<string, ChangedFile>()
  let commands = 0
  for (const call of calls) {
    if (call.kind === 'tool-edit' && call.state === 'ok') {
      const { file: path, additions, deletions } = call
      const file = files.get(path) ?? { path, additions: 0, deletions: 0, edits: [] }
      file.additions += additions
      file.deletions += deletions
      file.edits.push(call)
      files.set(path, file)
    }
    if (categoryOf(call) === 'command' && hasRun(call.state)) commands += 1
  }
  return { files: [...files.values()], commands, ending: endings[calls.at(-1)?.state ?? 'ok'] }
}

const endings: { [State in ToolState]?: WorkEnding } = {
  error: 'failed',
  rejected: 'denied',
  cancelled: 'stopped',
  orphaned: 'stopped',
}

function hasRun(state: ToolState): boolean {
  return state === 'ok' || state === 'error'
}

/** Whether the call has had an effect, or still runs. A failed command or search has done something, a failed edit has not. */
export function hasHappened(call: ToolEvent): boolean {
  return endings[call.state] === undefined || (call.state === 'error' && categoryOf(call) !== 'edit')
}

const categories = {
  'tool-edit': 'edit',
  'tool-search': 'browser',
  'tool-catalog': 'tools',
  subagent: 'subagent',
} as const

export function categoryOf(call: ToolEvent): string {
  return call.kind === 'tool-bash' ? call.category : categories[call.kind]
}
