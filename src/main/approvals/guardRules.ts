import { join } from 'node:path'
import type { PathRule, PathScope } from '@loomdesk/engine-core/access'
import { findGitPrograms } from './gitPrograms.ts'
import type { GuardedPath } from './ownFiles.ts'
import { PROJECT_RULES_FILE } from './projectRules.ts'

/** The folders that a session works in. */
export interface SessionFolders {
  projectPath: string
  /** The project, or a worktree of it. */
  workspaceRoot: string
  /** The whole worktree, of which the workspace may be a part. */
  worktreePath?: string | undefined
  /** Where the worktree of an agent was made from, which may be one itself. Without it, that is the project. */
  copiedFrom?: SessionFolders | undefined
}

/**
 * The files that protect all that is stored encrypted, and say which programs of a project the person has confirmed.
 */
const FORBIDDEN_FILES = ['encryption-key.json', 'secret.key', 'confirmations.json']

/**
 * A scope that is open but for a few files. The person is asked before an agent changes the rules that it is held to, or
 * git's settings and hooks, since those name programs that run with the next git command. That holds for every folder: git
 * also reads the settings of a repository inside the project when it looks at the project.
 *
 * The application's own folders hold the stored keys, and the key that protects them. A project may hold these folders, as
 * the person's home does, and agents may not even read there unasked, but for their workspace and what the host opens.
 * Services say what else they guard.
 */
export function guardRules(
  { projectPath, workspaceRoot, worktreePath }: SessionFolders,
  own: { folders: readonly string[]; guarded: readonly GuardedPath[] },
  { readRoots }: Pick<PathScope, 'readRoots'>,
): PathScope {
  const ask = { action: 'ask', origin: 'system' } as const
  const ruleFiles = [projectPath, workspaceRoot].map((folder) => join(folder, PROJECT_RULES_FILE))
  const guarded: GuardedPath[] = [
    ...['.git', ...ruleFiles, ...findGitPrograms(workspaceRoot)].map((path) => ({ path })),
    ...own.folders.map((path) => ({ path, isSecret: true })),
    ...own.guarded,
  ]
  const except = readRoots
    .filter(({ origin, path }) => origin === 'system' || path === workspaceRoot)
    .map(({ path }) => path)
  // It lies among the application's own folders, but holds the project's files.
  if (worktreePath !== undefined) except.push(worktreePath)
  return {
    readRoots: [],
    writeRoots: [],
    rules: [
      ...guarded.map(({ path: pattern, isSecret }): PathRule =>
        isSecret ? { kind: 'Todo', pattern, except, ...ask } : { kind: 'write', pattern, ...ask },
      ),
      // No agent needs these, and in the mode that never asks nobody would say no.
      ...own.folders
        .flatMap((folder) => FORBIDDEN_FILES.map((name) => join(folder, name)))
        .map((pattern): PathRule => ({ kind: 'Todo', pattern, action: 'deny', origin: 'system' })),
    ],
    outsideRootsAction: 'allow',
  }
}
