import type { ContextBudget, PromptCacheSummary, SystemDoctorReport, ToolDoctorReport } from '@loomdesk/engine-shared'
import { diagnoseSystem, diagnoseToolCall, type SystemDoctorInput, type ToolDoctorInput } from './doctor.ts'
import { sanitizePath, stableDiagnosticJson } from './sanitizeDiagnosticData.ts'

const DIAGNOSTIC_SCHEMA_VERSION = 1

const MAX_STATUS_ENTRIES = 200
const MAX_COMMIT_ENTRIES = 20
const MAX_ENTRY_LENGTH = 300

type Probe<Found> = () => Found | Promise<Found>

interface WorkspaceProbes {
  root: string
  /** The root when absent. */
  worktree?: string
  /** ISO time. */
  capturedAt?: string
  branch: Probe<string>
  status: Probe<string | readonly string[]>
  mainBranch: Probe<string>
  recentCommits: Probe<string | readonly string[]>
}

interface WorkspaceCapture {
  kind: 'workspace-capture'
  live: false
  capturedAt: string
  git: {
    root: string
    worktree: string
    branch: string
    status: string[]
    mainBranch: string
    recentCommits: string[]
  }
}

interface SnapshotInput {
  workspace: WorkspaceCapture
  context: ContextBudget<unknown>
  /** What others have measured. */
  observations?: object
  /** What was seen of the tool that is in question. */
  tool?: ToolDoctorInput
  system?: SystemDoctorInput
  capturedAt?: string
}

type DiagnosticSnapshot = Pick<SnapshotInput, 'context' | 'observations' | 'workspace'> & {
  schemaVersion: typeof DIAGNOSTIC_SCHEMA_VERSION
  kind: 'diagnostic-snapshot'
  capturedAt: string
  live: false
  tool?: ToolDoctorReport
  system: SystemDoctorReport
  promptCache?: PromptCacheSummary
}

/** Keeps how the repository of a folder stands, as the probes find it. Fails when one of them does. */
export async function captureWorkspaceSnapshot(input: WorkspaceProbes): Promise<WorkspaceCapture> {
  const { root, worktree = root, capturedAt = new Date().toISOString() } = input
  const [branch, status, mainBranch, recentCommits] = await Promise.all([
    input.branch(),
    input.status(),
    input.mainBranch(),
    input.recentCommits(),
  ])
  return {
    kind: 'workspace-capture',
    live: false,
    capturedAt,
    git: {
      root: sanitizePath(root),
      worktree: sanitizePath(worktree),
      branch: bounded(branch),
      status: boundedList(status, MAX_STATUS_ENTRIES),
      mainBranch: bounded(mainBranch),
      recentCommits: boundedList(recentCommits, MAX_COMMIT_ENTRIES),
    },
  }
}

export function createDiagnosticSnapshot(input: SnapshotInput): DiagnosticSnapshot {
  const { workspace, context, observations, capturedAt = new Date().toISOString() } = input
  const tool = input.tool && diagnoseToolCall(input.tool)
  return {
    schemaVersion: DIAGNOSTIC_SCHEMA_VERSION,
    kind: 'diagnostic-snapshot',
    capturedAt,
    live: false,
    workspace,
    context,
    ...(observations && { observations }),
    ...(tool && { tool }),
    system: diagnoseSystem(input.system),
    ...(tool?.promptCache && { promptCache: tool.promptCache }),
  }
}

/** The file that people send to whoever helps them. */
export function exportDiagnosticBundle(snapshot: DiagnosticSnapshot): string {
  return stableDiagnosticJson({ kind: 'diagnostic-bundle', schemaVersion: DIAGNOSTIC_SCHEMA_VERSION, snapshot })
}

function boundedList(found: string | readonly string[], length: number): string[] {
  return (typeof found === 'string' ? [found] : found).slice(0, length).map(bounded)
}

function bounded(text: string): string {
  return text.length > MAX_ENTRY_LENGTH ? `${text.slice(0, MAX_ENTRY_LENGTH)}…` : text
}
