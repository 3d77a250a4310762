/*
 * Works out which folders a session may read and write and which path rules apply to it. The
 * preset forms the base; open folders, the project's rules file and the session's grants add
 * roots, while the rules are merged in a project layer and a user layer. Problems in the texts are
 * returned beside the scope with their origin, so a faulty rules file does not stop the session
 * from getting one.
 */
import {
  mergeRuleLayers,
  parsePathRules,
  quickScope,
  type PathScope,
  type ScopeRoot,
} from '@loomdesk/engine-core/access'
import type { PathGrant } from '@loomdesk/ipc/areas/approval'
import type { ScopeError } from '@loomdesk/ipc/areas/permission'
import type { OpenFolder } from './ownFiles.ts'
import { PROJECT_RULES_FILE, readProjectRules } from './projectRules.ts'

export interface SessionGrant {
  path: string
  kind: PathGrant['kind']
  fileOnly?: true
  /** When it was first given, as ISO 8601. */
  at: string
}

interface ScopeInput {
  projectPath: string
  openFolders?: readonly OpenFolder[] | undefined
  quickScope?: string | undefined
  /** Texts of path rules. */
  userRules?: readonly string[]
  grants?: readonly SessionGrant[]
}

interface ResolvedScope {
  scope: PathScope
  errors: ScopeError[]
  /** The digest of the project's rules file, where there is one. */
  sha256: string | undefined
}

/** Joins what the preset, the project's rules file, the person and the session's grants say. The file counts as written. */
export function resolveSessionScope({
  projectPath,
  openFolders = [],
  quickScope: quickScopeName = 'normal',
  userRules = [],
  grants = [],
}: ScopeInput): ResolvedScope {
  const preset = quickScope(quickScopeName, projectPath)
  // Read from disk on each call, so an edit counts from the next call on. The digest comes from
  // the same bytes as the rules.
  const project = readProjectRules(projectPath)
  const ofProject = parsePathRules(project.rules, 'project')
  const ofUser = parsePathRules(userRules, 'user')
  // Whatever may be written may also be read: a project with `/a` under read and `/b` under write
  // gets both as read roots, but only `/b` as a write root. Grants follow the same pattern. The
  // preset's rules go into the user's layer, ahead of the person's own.
  return {
    scope: {
      ...preset,
      readRoots: [
        ...preset.readRoots,
        ...openFolders.map(toSystemRoot),
        ...[...project.read, ...project.write].map(toProjectRoot),
        ...grants.map(toGrantRoot),
      ],
      writeRoots: [
        ...preset.writeRoots,
        ...openFolders.filter(({ isWritable }) => isWritable).map(toSystemRoot),
        ...project.write.map(toProjectRoot),
        ...grants.filter(({ kind }) => kind === 'write').map(toGrantRoot),
      ],
      rules: mergeRuleLayers([
        { origin: 'project', rules: ofProject.rules },
        { origin: 'user', rules: [...preset.rules, ...ofUser.rules] },
      ]),
    },
    errors: [
      ...project.errors.map((message): ScopeError => ({ origin: 'project', text: PROJECT_RULES_FILE, message })),
      ...ofProject.errors.map((error): ScopeError => ({ origin: 'project', ...error })),
      ...ofUser.errors.map((error): ScopeError => ({ origin: 'user', ...error })),
    ],
    sha256: project.sha256,
  }
}

function toSystemRoot({ path }: OpenFolder): ScopeRoot {
  return { path, origin: 'system' }
}

function toProjectRoot(path: string): ScopeRoot {
  return { path, origin: 'project' }
}

function toGrantRoot({ path, fileOnly }: SessionGrant): ScopeRoot {
  // `fileOnly` is left out when unset instead of being passed on as undefined.
  return { path, origin: 'grant', ...(fileOnly && { fileOnly }) }
}
