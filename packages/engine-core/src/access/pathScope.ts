export type AccessKind = 'read' | 'write'
export type AccessAction = 'allow' | 'ask' | 'deny'

/**
 * Who set a rule or a root: the project's rules file (and the project folder itself), the host, the person, the profile
 * of an agent, or a grant for one session.
 */
export type ScopeOrigin = 'project' | 'system' | 'user' | 'profile' | 'grant'

/** What a session may touch without being asked, and what decides about everything else. */
export interface PathScope {
  readRoots: ScopeRoot[]
  writeRoots: ScopeRoot[]
  /** In merged order, see `mergeRuleLayers`. */
  rules: PathRule[]
  /** For a path that no rule and no root covers; "ask" when absent. */
  outsideRootsAction?: AccessAction
}

export interface ScopeRoot {
  path: string
  origin: ScopeOrigin
  /** Only this one file, and nothing below it. */
  fileOnly?: boolean
}

export interface PathRule {
  kind: AccessKind | 'Todo'
  /**
   * As the person wrote it, see `parsePathPattern`. The host may also give a bare name, such as ".git": it covers every
   * file or folder of that name with all that lies in it.
   */
  pattern: string
  /** Folders below the pattern's that the rule leaves alone. */
  except?: readonly string[]
  action: AccessAction
  origin: ScopeOrigin
  /** Outranks every rule that is not locked. */
  locked?: boolean
}

/** An executor resolves it anew at each call, so that a grant counts at the very next one. */
export type ScopeProvider = PathScope | (() => PathScope | undefined)

export function resolveScope(provider: ScopeProvider | undefined): PathScope | undefined {
  return typeof provider === 'function' ? provider() : provider
}
