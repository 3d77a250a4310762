import { resolve } from 'node:path'
import { isPathInside, type ToolTarget } from '@loomdesk/engine-shared'
import { createLinkFollower } from './linkFollower.ts'
import type { AccessAction, AccessKind, PathRule, PathScope, ScopeRoot } from './pathScope.ts'
import { resolveRealPath } from './realPath.ts'
import { createRuleFinder } from './ruleFinder.ts'

export type PathDecision = {
  action: AccessAction
  kind: AccessKind
  /** The real path that was judged. */
  path: string
} & (
  | { reason: 'locked_rule' | 'rule'; rule: PathRule }
  | { reason: 'inside_root'; root: ScopeRoot }
  | { reason: 'outside_scope' | 'narrower_read' }
)

/** From the weakest to the strongest, which is the most restrictive one. */
const actionsByStrength: readonly AccessAction[] = ['allow', 'ask', 'deny']

/** Decides whether an agent may read or write a path, which need not exist. */
export function decidePathAccess(path: string, kind: AccessKind, scope: PathScope, cwd?: string): PathDecision {
  return createPathJudge(scope)(resolveRealPath(path, cwd), kind)
}

/** For many paths under one scope: resolves the scope's own paths once. It is given real paths only. */
export function createPathJudge(scope: PathScope): (realPath: string, kind: AccessKind) => PathDecision {
  const followLinks = createLinkFollower()
  const findRules = createRuleFinder(scope.rules, followLinks)
  const readRoots = resolveRoots(scope.readRoots, followLinks)
  const writeRoots = resolveRoots(scope.writeRoots, followLinks)

  function decideKind(path: string, kind: AccessKind): PathDecision {
    const matching = findRules(path).filter((rule) => rule.kind === kind || rule.kind === 'Todo')
    const lockedRule = strongest(matching.filter((rule) => rule.locked))
    if (lockedRule) return { action: lockedRule.action, kind, path, reason: 'locked_rule', rule: lockedRule }
    const rule = strongest(matching)
    if (rule) return { action: rule.action, kind, path, reason: 'rule', rule }

    const root = findRoot(path, kind === 'read' ? readRoots : writeRoots)
    if (root) return { action: 'allow', kind, path, reason: 'inside_root', root }
    return { action: scope.outsideRootsAction ?? 'ask', kind, path, reason: 'outside_scope' }
  }

  return (path, kind) => {
    const decision = decideKind(path, kind)
    if (kind === 'read') return decision
    const { action } = decideKind(path, 'read')
    return isStronger(action, decision.action) ? { action, kind, path, reason: 'narrower_read' } : decision
  }
}

/** The first root that holds a real path. */
export function matchingRoot(realPath: string, roots: readonly ScopeRoot[]): ScopeRoot | undefined {
  return findRoot(realPath, resolveRoots(roots, createLinkFollower()))
}

/** One decision for each path that a tool call touches. */
export function decideToolAccess(targets: readonly ToolTarget[], scope: PathScope): PathDecision[] {
  const opened = targets.filter(({ isOpened }) => isOpened).map(({ realPath }) => realPath)
  const judge = createPathJudge(opened.length > 0 ? openPaths(scope, opened) : scope)
  return targets.map(({ realPath, kind }) => judge(realPath, kind))
}

/** Opens folders, or single files, beside those of the scope. Its rules still hold there. */
export function openPaths(scope: PathScope, paths: readonly string[]): PathScope {
  const opened = paths.map((path): ScopeRoot => ({ path, origin: 'system' }))
  // A profile that names folders means these alone.
  const open = (roots: ScopeRoot[]) =>
    roots.some(({ origin }) => origin !== 'profile') ? [...roots, ...opened] : roots
  return { ...scope, readRoots: open(scope.readRoots), writeRoots: open(scope.writeRoots) }
}

/** The most restrictive decision; nothing for an empty list. */
export function aggregateDecision(decisions: readonly PathDecision[]): PathDecision | undefined {
  return strongest(decisions)
}

/** The text for a person whose agent was not let through. */
export function explainDecision(decision: PathDecision, scope: PathScope): string {
  const refused = `No se puede ${decision.kind === 'read' ? 'leer' : 'escribir'} "${decision.path}"`
  switch (decision.reason) {
    case 'locked_rule':
      return `${refused}: lo prohíbe una regla del proyecto (${decision.rule.pattern}), que esta sesión no puede soltar.`
    case 'rule': {
      const { action, pattern, origin } = decision.rule
      return `${refused}: lo impide la regla ${action} sobre "${pattern}" (origen: ${origin}).`
    }
    case 'narrower_read':
      return `${refused}: la escritura nunca llega más lejos que la lectura, y esa ruta está fuera del alcance de lectura. Amplía primero la lectura.`
    case 'inside_root':
    case 'outside_scope':
      break
  }
  const roots = decision.kind === 'read' ? scope.readRoots : scope.writeRoots
  const folders = roots.map((root) => root.path).join(', ') || '(ninguna carpeta)'
  return `${refused}: está fuera del alcance de la sesión (${folders}). Concede esa carpeta para ampliarlo.`
}

interface ResolvedRoot {
  root: ScopeRoot
  realPath: string
}

function resolveRoots(roots: readonly ScopeRoot[], followLinks: (path: string) => string): ResolvedRoot[] {
  return roots.map((root) => {
    const path = resolve(root.path)
    // People grant the real path that they are shown. A link that has taken its place was not meant.
    return { root, realPath: root.origin === 'grant' ? path : followLinks(path) }
  })
}

function findRoot(path: string, roots: readonly ResolvedRoot[]): ScopeRoot | undefined {
  return roots.find(({ root, realPath }) => (root.fileOnly ? path === realPath : isPathInside(realPath, path)))?.root
}

function strongest<T extends { action: AccessAction }>(items: readonly T[]): T | undefined {
  let best: T | undefined
  for (const item of items) if (!best || isStronger(item.action, best.action)) best = item
  return best
}

function isStronger(action: AccessAction, than: AccessAction): boolean {
  return actionsByStrength.indexOf(action) > actionsByStrength.indexOf(than)
}
