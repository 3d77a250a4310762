import { resolve } from 'node:path'
import {
  createLinkFollower,
  parsePathPattern,
  type PathRule,
  type PathScope,
  type ScopeRoot,
} from '@loomdesk/engine-core/access'
import { isPathInside } from '@loomdesk/engine-shared'
import type { PathGrant } from '@loomdesk/ipc/areas/approval'
import type { ScopeSnapshot } from '@loomdesk/ipc/areas/permission'
import { pathRules, quickScopeName, type ScopeError } from '@loomdesk/ipc/areas/permission'
import type { Confirmations } from '../confirmations/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionFolders } from './guardRules.ts'
import { holdInCopy, listOriginals } from './holdInCopy.ts'
import type { OwnFiles } from './ownFiles.ts'
import { describeProjectRules } from './projectRules.ts'
import { resolveSessionScope, type SessionGrant } from './resolveSessionScope.ts'
import { describeAccess, toScopeSnapshot } from './scopeSnapshot.ts'

interface Needs extends Pick<ServiceBase, 'config' | 'now'>, Pick<OwnFiles, 'listOpenFolders'> {
  confirmations: Confirmations
}

/** Says what agents may touch, from the current settings and files: a change counts at the very next call. */
export class AccessScopes {
  readonly #needs: Needs
  readonly #grants = new Map<string, SessionGrant[]>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Opens a path to the session until it ends. A second grant for the same path only ever widens the first. */
  addSessionGrant(sessionId: string, { path, kind, fileOnly }: PathGrant): void {
    const grants = this.#grants.get(sessionId) ?? []
    this.#grants.set(sessionId, grants)
    const known = grants.find((grant) => grant.path === path)
    if (!known) {
      grants.push({ path, kind, ...(fileOnly && { fileOnly }), at: new Date(this.#needs.now()).toISOString() })
      return
    }
    if (kind === 'write') known.kind = kind
    if (!fileOnly) delete known.fileOnly
  }

  listSessionGrants(sessionId: string): PathGrant[] {
    const grants = this.#grants.get(sessionId) ?? []
    return grants.map(({ path, kind, fileOnly = false }) => ({ path, kind, fileOnly }))
  }

  revokeSessionGrant(sessionId: string, { path }: PathGrant): void {
    const grants = this.#grants.get(sessionId) ?? []
    this.#grants.set(
      sessionId,
      grants.filter((grant) => grant.path !== path),
    )
  }

  clearSessionGrants(sessionId: string): void {
    this.#grants.delete(sessionId)
  }

  /** Builds the scope of agents that work on a project outside of any session. Nothing for a blank path. */
  buildProjectScope({ projectPath }: { projectPath: string }): PathScope | undefined {
    const path = projectPath.trim()
    return path === '' ? undefined : this.#resolve({ projectPath: path, workspaceRoot: path }).scope
  }

  buildSessionScope(sessionId: string, folders: SessionFolders): PathScope {
    return this.#resolve(folders, this.#grants.get(sessionId)).scope
  }

  /** What the settings show of a session. */
  scopeSnapshotFor(sessionId: string, folders: SessionFolders): ScopeSnapshot {
    const { scope, errors, projectRules } = this.#resolve(folders, this.#grants.get(sessionId))
    const openFolders = this.#needs.listOpenFolders?.(folders.projectPath, folders.workspaceRoot) ?? []
    const alwaysOpen = [
      ...openFolders.filter(({ isChosen }) => !isChosen).map(({ path }) => path),
      ...listOriginals(folders),
    ]
    return {
      ...toScopeSnapshot(scope, folders.workspaceRoot, errors, alwaysOpen),
      ...(projectRules && { projectRules }),
    }
  }

  #resolve(folders: SessionFolders, grants?: readonly SessionGrant[]): ConfiguredScope {
    const { projectPath, workspaceRoot } = folders
    const { config, confirmations, listOpenFolders } = this.#needs
    const { errors, sha256, ...resolved } = resolveSessionScope({
      projectPath: workspaceRoot,
      openFolders: listOpenFolders?.(projectPath, workspaceRoot),
      quickScope: config.get(quickScopeName),
      userRules: config.get(pathRules),
      grants,
    })
    const scope = holdInCopy(resolved.scope, folders)
    if (sha256 === undefined) return { scope, errors }
    const { restricted, widening } = withholdWidening(scope, folders)
    if (widening.roots.length + widening.rules.length === 0) return { scope: restricted, errors }
    const trusted = confirmations.has(describeProjectRules(projectPath, sha256))
    return {
      scope: trusted ? scope : restricted,
      errors,
      projectRules: { projectPath, sha256, trusted, ...widening },
    }
  }
}

interface ConfiguredScope extends Pick<ScopeSnapshot, 'projectRules'> {
  scope: PathScope
  errors: ScopeError[]
}

/**
 * A project that comes from elsewhere may restrict its agents, but not open the person's other files to them. What would
 * is left out. A rule to ask stays for the project's own files, yet never in place of the person's rule to deny.
 */
function withholdWidening(scope: PathScope, folders: SessionFolders) {
  const followLinks = createLinkFollower()
  const isWithin = (path: string, open: readonly string[]) =>
    open.some((folder) => isPathInside(followLinks(resolve(folder)), followLinks(resolve(path))))
  const own = [folders.workspaceRoot]
  const readable = [...own, ...listOriginals(folders)]
  const isWideningRoot = ({ origin, path }: ScopeRoot) => origin === 'project' && !isWithin(path, own)
  const isWideningRule = ({ origin, action, pattern }: PathRule) =>
    origin === 'project' &&
    (action === 'allow' || (action === 'ask' && !isWithin(parsePathPattern(pattern).root, readable)))
  const restrict = (rule: PathRule): PathRule[] => {
    if (isWideningRule(rule)) return []
    if (rule.origin !== 'project' || rule.action !== 'ask') return [rule]
    if (isWithin(parsePathPattern(rule.pattern).root, own)) return [{ ...rule, locked: false }]
    // Of what the session's folder was copied from, only reading is open, and a question must not open more.
    return rule.kind === 'write' ? [] : [{ ...rule, kind: 'read', locked: false }]
  }

  const restricted: PathScope = {
    ...scope,
    readRoots: scope.readRoots.filter((root) => !isWideningRoot(root)),
    writeRoots: scope.writeRoots.filter((root) => !isWideningRoot(root)),
    rules: scope.rules.flatMap(restrict),
  }
  const widening = describeAccess({
    readRoots: scope.readRoots.filter(isWideningRoot),
    writeRoots: scope.writeRoots.filter(isWideningRoot),
    rules: scope.rules.filter(isWideningRule),
  })
  return { restricted, widening }
}
