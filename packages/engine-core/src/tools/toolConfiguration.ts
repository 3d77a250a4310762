import { withoutUndefined, type ToolDeclaration } from '@loomdesk/engine-shared'

/** Which built-in tools there are when nobody says otherwise. */
export const defaultToolFlags = {
  enableReadFiles: true,
  enableSearch: true,
  enableLsp: true,
  enableNotebook: true,
  enableBash: true,
  enableWebFetch: true,
  enableBrowser: true,
  enableApplyPatch: false,
  enableEditor: true,
  enableSkills: true,
  enableAskQuestion: true,
  enableSubmitAndExit: false,
}

export type ToolFlag = keyof typeof defaultToolFlags
export type ToolFlags = Partial<Record<ToolFlag, boolean>>

export interface ToolConfiguration extends ToolFlags {
  /** The folder that the tools work in; the process's own when absent. */
  cwd?: string
  /** For each command. */
  bashTimeoutMs?: number
  /** For each search. */
  searchTimeoutMs?: number
  /** For each file. */
  fileReadTimeoutMs?: number
  /** For each page. */
  webFetchTimeoutMs?: number
  applyPatchTimeoutMs?: number
  editorTimeoutMs?: number
  submitTimeoutMs?: number
  skillsTimeoutMs?: number
}

/** What a built-in tool says of itself where it works in the given folder. */
export type DeclareTool = (cwd: string) => ToolDeclaration

/** For tools that merely look at something. */
export const readOnlyDeclaration = {
  owner: 'application',
  effects: ['read'],
  repeatable: true,
  parallel: true,
} as const

/** Lays settings over others. One that is undefined counts as absent. */
export function overlay<Settings extends object>(base: Settings, ...layers: readonly Partial<Settings>[]): Settings {
  return Object.assign({ ...base }, ...layers.map(withoutUndefined))
}

/** Models edit with one tool, never with two. */
export function getActiveEditingTool({ enableApplyPatch, enableEditor }: ToolFlags): 'editor' | 'apply_patch' {
  return enableApplyPatch && !enableEditor ? 'apply_patch' : 'editor'
}
