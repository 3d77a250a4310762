/*
 * Adds to each listed rule its absolute path, a coarse source label and a precedence number. The
 * path is made absolute first, since both the label and the precedence are read off it.
 */
import { relative, resolve } from 'node:path'
import { isPathInside, toSlashes } from '@loomdesk/engine-shared'
import type { EffectiveRule } from '@loomdesk/ipc/areas/diagnostics'
import type { InstructionSource } from '@loomdesk/ipc/areas/instructions'

/** Says of rules where they come from. What lies under a later root has a higher precedence. */
export function locateRules(
  rules: readonly InstructionSource[],
  roots: readonly string[],
  workspaceRoot: string | undefined,
): EffectiveRule[] {
  return rules.map((rule) => {
    const path = resolve(rule.path)
    // A path inside nested roots counts for the last one. A path in none gives -1, which becomes
    // 0, the same as the first root.
    const precedence = Math.max(
      0,
      roots.findLastIndex((root) => isPathInside(root, path)),
    )
    return { ...rule, path, source: findSource(path, workspaceRoot), precedence }
  })
}

function findSource(path: string, workspaceRoot: string | undefined): EffectiveRule['source'] {
  if (workspaceRoot !== undefined && isPathInside(workspaceRoot, path)) {
    return toSlashes(relative(workspaceRoot, path)).split('/').includes('managed') ? 'managed' : 'workspace'
  }
  // The first match wins, so the order of these checks decides for a path that fits several.
  const place = toSlashes(path)
  if (place.includes('/Documents/') && place.includes('/Rules')) return 'documents'
  if (place.includes('/.claude/')) return 'legacy'
  return place.includes('/.tarvo/') ? 'global' : 'unknown'
}
