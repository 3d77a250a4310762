import { dirname, join } from 'node:path'
import type { Place } from './findFiles.ts'

const TARVO_CONFIG_DIR = '.tarvo'
const AGENTS_RULES_FILE_NAME = 'AGENTS.md'
/** A plain file with rules, or an older folder of the same kind. */
export const DEPRECATED_CONFIG_DIR = '.tarvorules'

/** Whose instructions are looked for. */
export interface SearchOptions {
  /** The `.tarvo` folder in the person's home. */
  homeDir: string
  /** Absent for the person's own alone. */
  workspacePath?: string | undefined
}

/** Where the person keeps what they tell agents, and whether any of it counts at this moment. */
export interface InstructionHome extends Pick<SearchOptions, 'homeDir'> {
  isIsolated(): boolean
}

/** Where rules lie. What comes first stands first in the prompt. */
export function resolveRulesConfigSearchPaths({ homeDir, workspacePath: project }: SearchOptions): Place[] {
  const ofProject: Place[] = project
    ? [
        { path: join(project, AGENTS_RULES_FILE_NAME), project, name: 'Workspace AGENTS.md' },
        { path: join(project, DEPRECATED_CONFIG_DIR), project, except: ['hooks', 'workflows'] },
        { path: join(project, TARVO_CONFIG_DIR, 'rules'), project },
      ]
    : []
  return withoutRepeats([
    ...ofProject,
    { path: join(homeDir, AGENTS_RULES_FILE_NAME), name: 'Global AGENTS.md' },
    { path: join(homeDir, 'rules') },
    { path: resolveDocumentsExtensionPath(homeDir, 'Rules') },
  ])
}

/** Where commands lie that people type. Of equal names the first counts, so a project takes none of the person's own away. */
export function resolveWorkflowsConfigSearchPaths({ homeDir, workspacePath: project }: SearchOptions): Place[] {
  return withoutRepeats([
    { path: resolveDocumentsExtensionPath(homeDir, 'Workflows') },
    { path: join(homeDir, 'workflows') },
    ...(project
      ? [
          { path: join(project, DEPRECATED_CONFIG_DIR, 'workflows'), project },
          { path: join(project, TARVO_CONFIG_DIR, 'workflows'), project },
        ]
      : []),
  ])
}

/** Where skills lie, also in the folders that other programs read. */
export function resolveSkillsConfigSearchPaths({ homeDir, workspacePath: project }: SearchOptions): Place[] {
  const shared = ['.agents', '.claude'].map((folder) => join(folder, 'skills'))
  const ofProject = project
    ? [
        { path: join(project, TARVO_CONFIG_DIR, 'skills'), project },
        ...shared.map((folder) => ({ path: join(project, folder), project, isShared: true })),
      ]
    : []
  return withoutRepeats([
    { path: join(homeDir, 'skills') },
    ...shared.map((folder) => ({ path: join(dirname(homeDir), folder), isShared: true })),
    ...ofProject,
  ])
}

/** Where hooks lie. What is the person's own comes first, also where their home is the project. */
export function resolveHooksConfigSearchPaths({ homeDir, workspacePath: project }: SearchOptions): Place[] {
  return withoutRepeats([
    { path: resolveDocumentsExtensionPath(homeDir, 'Hooks') },
    { path: join(homeDir, 'hooks') },
    ...(project
      ? [
          { path: join(project, DEPRECATED_CONFIG_DIR, 'hooks'), project },
          { path: join(project, TARVO_CONFIG_DIR, 'hooks'), project },
        ]
      : []),
  ])
}

function resolveDocumentsExtensionPath(homeDir: string, kind: 'Hooks' | 'Rules' | 'Workflows'): string {
  return join(dirname(homeDir), 'Documents', 'Tarvo', kind)
}

/** The project may be the person's home. */
function withoutRepeats(places: readonly Place[]): Place[] {
  return places.filter(({ path }, index) => places.findIndex((other) => other.path === path) === index)
}
