import { browserDeclarations } from './browserTools.ts'
import { secretDeclarations } from './secretTools.ts'
import { defaultToolFlags, type ToolFlag, type ToolFlags } from './toolConfiguration.ts'

export type ToolMode = 'plan' | 'act' | 'yolo'

/**
 * What an agent works with in each mode. In plan mode it is the approval policy that refuses changes: an engine keeps its
 * tools while the person switches the mode.
 */
export const ToolPresets: Readonly<Record<ToolMode, ToolFlags>> = {
  plan: defaultToolFlags,
  act: defaultToolFlags,
  yolo: { ...defaultToolFlags, enableSubmitAndExit: true },
}

/** The flag that switches a tool on. Tools that only come along with another one have none. */
const TOOL_NAME_TO_FLAG: ReadonlyMap<string, ToolFlag> = new Map([
  ['read_files', 'enableReadFiles'],
  ['search_codebase', 'enableSearch'],
  ['workspace_lsp', 'enableLsp'],
  ['workspace_notebook', 'enableNotebook'],
  ['run_commands', 'enableBash'],
  ['fetch_web_content', 'enableWebFetch'],
  ...Object.keys({ ...browserDeclarations, ...secretDeclarations }).map((name) => [name, 'enableBrowser'] as const),
  ['apply_patch', 'enableApplyPatch'],
  ['editor', 'enableEditor'],
  ['skills', 'enableSkills'],
  ['ask_question', 'enableAskQuestion'],
  ['ask_questions', 'enableAskQuestion'],
  ['submit_and_exit', 'enableSubmitAndExit'],
])

/** A tool without a flag comes with its executor alone. */
export function isToolOn(name: string, flags: ToolFlags): boolean {
  const flag = TOOL_NAME_TO_FLAG.get(name)
  return flag !== undefined && flags[flag] === true
}

/** Gives some models other tools. */
export interface ToolRoutingRule {
  /** Whom the rule is for. Everything that is given has to fit, in any letter case. */
  match: {
    providerIds?: readonly string[]
    /** Parts of the model's id, of which one is enough. */
    modelIdParts?: readonly string[]
    modes?: readonly ToolMode[]
  }
  disableTools?: readonly string[]
  enableTools?: readonly string[]
}

/** GPT models have learnt to edit with patches. */
export const DEFAULT_MODEL_TOOL_ROUTING_RULES: readonly ToolRoutingRule[] = [
  { match: { modelIdParts: ['gpt-'] }, disableTools: ['editor'], enableTools: ['apply_patch'] },
]

export function resolveContextMode(mode: unknown): ToolMode {
  return mode === 'plan' || mode === 'yolo' ? mode : 'act'
}

/** What the rules change, a later one over an earlier one. */
export function resolveToolRoutingConfig(
  providerId: string,
  modelId: string,
  mode: ToolMode,
  rules: readonly ToolRoutingRule[] = [],
): ToolFlags {
  const flags: ToolFlags = {}
  const turn = (toolNames: readonly string[] = [], isOn: boolean) => {
    for (const flag of toolNames.map((name) => TOOL_NAME_TO_FLAG.get(name))) if (flag) flags[flag] = isOn
  }
  for (const rule of rules.filter((rule) => matchesRule(rule, providerId, modelId, mode))) {
    turn(rule.disableTools, false)
    turn(rule.enableTools, true)
  }
  return flags
}

function matchesRule({ match }: ToolRoutingRule, providerId: string, modelId: string, mode: ToolMode): boolean {
  const { providerIds, modelIdParts, modes } = match
  return (
    (providerIds?.some((id) => id.toLowerCase() === providerId.toLowerCase()) ?? true) &&
    (modelIdParts?.some((part) => modelId.toLowerCase().includes(part.toLowerCase())) ?? true) &&
    (modes?.includes(mode) ?? true)
  )
}
