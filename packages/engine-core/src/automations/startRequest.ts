/*
 * Turns a stored automation into the request for the session that a run of it wants. The spec's
 * fields are trimmed, checked and given defaults first; then the system prompt is built, which has
 * to wait for the workspace's metadata, and the tool policies are put beside it. The section about
 * notes stands on its own for other callers and also goes into that prompt. Nothing is started
 * here, and no state is kept between calls.
 */
import { basename } from 'node:path'
import {
  type AgentTool,
  buildTarvoSystemPrompt,
  DEFAULT_AUTOMATION_TOOLS,
  isRecord,
  type ToolPolicies,
} from '@loomdesk/engine-shared'
import { buildWorkspaceMetadataWithInfo } from '../git/index.ts'
import type { CronExtensionKind, CronMode, CronSpecRecord } from './cronRecords.ts'
import { CWD, RUNTIME_OPTIONS } from './hubSchedule.ts'

/** The session that a run of an automation wants. */
export interface AutomationStartRequest {
  workspaceRoot: string
  /** The workspace itself, unless the automation names a folder. */
  cwd: string
  environmentId: string
  /** Empty where the automation names none. */
  provider: string
  model: string
  mode: CronMode
  source: string
  systemPrompt: string
  maxIterations: number | undefined
  enableTools: boolean
  enableSpawn: boolean
  enableSquads: boolean
  autoApproveTools: boolean
  /** No call is approved by itself: the host decides about each. */
  toolPolicies: ToolPolicies
  /** The agent has them beside those of its automation. */
  extraTools: readonly AgentTool[]
  configExtensions: readonly CronExtensionKind[]
}

/**
 * The spec's extensions filter this list, so the result keeps this order and drops unknown kinds:
 * ['mcp', 'rules'] gives ['rules', 'mcp']. A spec without the field gets all four, one with an
 * empty list gets none.
 */
const DEFAULT_CRON_EXTENSIONS: readonly CronExtensionKind[] = ['rules', 'skills', 'hooks', 'mcp']

/** Throws for an automation that lacks what no run can do without. */
export async function buildStartRequest(
  spec: CronSpecRecord,
  extraTools: readonly AgentTool[] = [],
): Promise<AutomationStartRequest> {
  const { metadata = {}, mode: givenMode, maxIterations } = spec
  const workspaceRoot = spec.workspaceRoot?.trim()
  const provider = spec.providerId?.trim() ?? ''
  const options = isRecord(metadata[RUNTIME_OPTIONS]) ? metadata[RUNTIME_OPTIONS] : {}
  // Only a literal false turns an option off. A missing option, or metadata that holds no record
  // of options, leaves it on.
  const isOn = (option: string) => options[option] !== false
  // This check and the one for environmentId come before the prompt is built, so a spec that lacks
  // either rejects before the workspace is read.
  if (!workspaceRoot) throw new Error('cron spec requires workspaceRoot')
  // Any other mode, a missing one included, becomes 'yolo', which also adds a tool to the policies
  // below.
  const mode = givenMode === 'plan' || givenMode === 'act' ? givenMode : 'yolo'
  const environmentId = spec.environmentId?.trim()
  if (!environmentId) throw new Error('cron spec requires an explicit environmentId')
  const cwd = metadata[CWD]
  return {
    workspaceRoot,
    cwd: (typeof cwd === 'string' && cwd.trim()) || workspaceRoot,
    environmentId,
    provider,
    model: spec.modelId?.trim() ?? '',
    mode,
    source: spec.source?.trim() || 'user',
    systemPrompt: await buildSystemPrompt(spec, workspaceRoot, mode, provider),
    maxIterations,
    enableTools: isOn('enableTools'),
    enableSpawn: isOn('enableSpawn'),
    enableSquads: isOn('enableSquads'),
    autoApproveTools: isOn('autoApproveTools'),
    toolPolicies: buildToolPolicies(spec, mode, extraTools),
    extraTools,
    configExtensions: DEFAULT_CRON_EXTENSIONS.filter((kind) => spec.extensions?.includes(kind) ?? true),
  }
}

/** Where an automation keeps notes from one run to the next. Nothing without such a folder. */
export function buildNotesSystemPromptSection(notesDirectory: string | undefined): string | undefined {
  const folder = notesDirectory?.trim()
  if (!folder) return undefined
  return [
    '# Notes Directory',
    `Use ${folder} for durable notes related to this automation.`,
    'Before starting, inspect relevant existing notes there when useful. During or after the run, write concise notes there when they would help future runs continue with context.',
  ].join('\n')
}

async function buildSystemPrompt(
  { systemPrompt, notesDirectory }: CronSpecRecord,
  workspaceRoot: string,
  mode: CronMode,
  providerId: string,
): Promise<string> {
  const rules = buildNotesSystemPromptSection(notesDirectory)
  const { workspaceMetadata } = await buildWorkspaceMetadataWithInfo(workspaceRoot)
  // A prompt of blanks counts as none, so the notes then go in as rules.
  const hasOwnPrompt = Boolean(systemPrompt?.trim())
  const prompt = buildTarvoSystemPrompt({
    ide: 'Tarvo Cron',
    workspaceRoot,
    workspaceName: basename(workspaceRoot),
    metadata: workspaceMetadata,
    mode,
    providerId,
    platform: process.platform,
    ...(hasOwnPrompt ? { overridePrompt: systemPrompt } : { rules }),
  })
  // With a prompt of its own, the call above gets no rules, so the notes are appended here after a
  // blank line. Otherwise they are already in the prompt and must not be added twice.
  return hasOwnPrompt && rules ? `${prompt}\n\n${rules}` : prompt
}

function buildToolPolicies({ tools }: CronSpecRecord, mode: CronMode, extraTools: readonly AgentTool[]): ToolPolicies {
  // An empty list of tools means the defaults, not an automation without tools.
  const names = [
    ...(tools?.length ? tools : DEFAULT_AUTOMATION_TOOLS),
    ...extraTools.map(({ name }) => name),
    ...(mode === 'yolo' ? ['submit_and_exit'] : []),
  ]
  const policies = names.map((name) => [name, { enabled: true, autoApprove: false }])
  // The '*' entry is disabled and the named ones are enabled. Tools ['read'] in 'plan' mode give
  // '*' and 'read'; a name that occurs twice ends up as one entry.
  return { '*': { enabled: false, autoApprove: false }, ...Object.fromEntries(policies) }
}
