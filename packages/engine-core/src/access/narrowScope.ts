import { matchingRoot } from './decidePathAccess.ts'
import type { AccessKind, PathRule, PathScope, ScopeRoot } from './pathScope.ts'
import { resolveRealPath } from './realPath.ts'

export interface NarrowedScope {
  scope: PathScope
  /** The profile's "allow" rules, which have no effect: a profile only restricts. */
  dropped: PathRule[]
  /** The folders that the profile wanted and the parent does not cover. */
  droppedRoots: { path: string; kind: AccessKind }[]
}

/** The scope of an agent that another one started: what its profile declares, and never more than the parent has. */
export function narrowScopeForProfile(
  parent: PathScope,
  profileRules: readonly PathRule[],
  profileRoots: { read?: readonly string[]; write?: readonly string[] } = {},
): NarrowedScope {
  const droppedRoots: NarrowedScope['droppedRoots'] = []

  function narrowRoots(kind: AccessKind, parentRoots: ScopeRoot[]): ScopeRoot[] {
    const paths = profileRoots[kind] ?? []
    if (paths.length === 0) return parentRoots
    return paths.flatMap((path): ScopeRoot[] => {
      const covering = matchingRoot(resolveRealPath(path), parentRoots)
      if (covering) return [{ path, origin: 'profile', ...(covering.fileOnly && { fileOnly: true }) }]
      droppedRoots.push({ path, kind })
      return []
    })
  }

  const restricting = profileRules.filter((rule) => rule.action !== 'allow')
  return {
    scope: {
      ...parent,
      readRoots: narrowRoots('read', parent.readRoots),
      writeRoots: narrowRoots('write', parent.writeRoots),
      rules: [...parent.rules, ...restricting.map((rule): PathRule => ({ ...rule, origin: 'profile', locked: false }))],
    },
    dropped: profileRules.filter((rule) => rule.action === 'allow'),
    droppedRoots,
  }
}
