import { isDeepStrictEqual } from 'node:util'
import {
  mergeRuleLayers,
  quickScope,
  type AccessKind,
  type PathRule,
  type PathScope,
  type ScopeRoot,
} from '@loomdesk/engine-core/access'
import { QUICK_SCOPES, type ScopeError, type ScopeSnapshot } from '@loomdesk/ipc/areas/permission'

/** A scope as the settings show it. */
export function toScopeSnapshot(
  scope: PathScope,
  projectPath: string,
  errors: ScopeError[],
  alwaysOpen: readonly string[],
): ScopeSnapshot {
  // Memories and skills are always there, and what was opened to the session has a list of its own: neither tunes a preset.
  const isChosen = ({ path, origin }: ScopeRoot) =>
    origin !== 'grant' && (origin !== 'system' || !alwaysOpen.includes(path))
  // A project may close some of its own files. The presets are about all others.
  const isOpening = ({ origin, action }: PathRule) =>
    origin !== 'project' || action === 'allow' || (action === 'ask' && scope.outsideRootsAction === 'deny')
  const quick = describeQuickScope(
    {
      ...scope,
      readRoots: scope.readRoots.filter(isChosen),
      writeRoots: scope.writeRoots.filter(isChosen),
      rules: scope.rules.filter(isOpening),
    },
    projectPath,
  )
  return {
    ...describeAccess(scope),
    outsideAction: scope.outsideRootsAction ?? 'ask',
    ...(quick && { quick }),
    errors,
  }
}

export function describeAccess({
  readRoots,
  writeRoots,
  rules,
}: Pick<PathScope, 'readRoots' | 'writeRoots' | 'rules'>) {
  return {
    roots: [
      ...readRoots.map((root) => describeRoot(root, 'read')),
      ...writeRoots.map((root) => describeRoot(root, 'write')),
    ],
    rules: rules.map(({ kind, pattern, action, origin, locked }) => ({
      kind,
      pattern,
      action,
      origin,
      ...(locked && { locked }),
    })),
  }
}

function describeRoot({ path, origin, fileOnly }: ScopeRoot, access: AccessKind) {
  return { path, origin, access, ...(fileOnly && { fileOnly }) }
}

/** The preset that a scope equals. */
function describeQuickScope(scope: PathScope, projectPath: string) {
  return QUICK_SCOPES.find((name) => {
    const preset = quickScope(name, projectPath)
    const rules = mergeRuleLayers([{ origin: 'user', rules: preset.rules }])
    return isDeepStrictEqual(scope, { ...preset, rules })
  })
}
