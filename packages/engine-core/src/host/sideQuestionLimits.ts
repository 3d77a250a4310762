/*
 * Derives a narrower session config from the stored fork, and returns the config unchanged if the
 * fork, its permissions or its workspace is missing.
 */
import { isPathInside } from '@loomdesk/engine-shared'
import type { EngineSessionRecord } from '../sessions/index.ts'
import { describeSideQuestion, readSideQuestion } from '../side-questions/index.ts'
import type { SessionToolFamily } from '../tool-index/index.ts'
import { scopeAgentTools } from '../tools/index.ts'
import type { SessionConfig } from './types.ts'

/**
 * Tells the agent of a side question what it is about, and limits it to the permissions that are stored with the question.
 * Its start can only take more away.
 */
export function limitSideQuestion(config: SessionConfig, stored: EngineSessionRecord | undefined): SessionConfig {
  const fork = readSideQuestion(stored?.metadata)
  if (!fork?.permissions || !fork.workspace) return config
  const { permissions, workspace } = fork
  const { mode, workspaceRoot: root } = workspace
  const { cwd, workspaceRoot = root, toolFamilies = [], listLateTools, limitTools } = config
  // Folders outside the stored root fall back to it: with root /repo, /repo/app stays and /tmp
  // becomes /repo.
  const placed = {
    ...config,
    systemPrompt: [config.systemPrompt, describeSideQuestion(fork)].filter(Boolean).join('\n\n'),
    cwd: isPathInside(root, cwd) ? cwd : root,
    workspaceRoot: isPathInside(root, workspaceRoot) ? workspaceRoot : root,
    ...(!permissions.allowSpawn && {
      toolFamilies: toolFamilies.filter(startsNoAgents),
      // Late tools are only known when asked for, so the filter wraps the function.
      listLateTools: () => listLateTools?.().filter(startsNoAgents) ?? [],
    }),
  }
  // Comes before the mode, which no longer matters without tools.
  if (!permissions.allowTools) return { ...placed, enableTools: false, toolPolicies: { '*': { enabled: false } } }
  if (mode !== 'read-only') return placed
  return {
    ...placed,
    // The config's own limit runs first, so read-only scoping applies to what it leaves.
    limitTools: (tools) => scopeAgentTools(limitTools?.(tools) ?? tools, { readOnly: true }, root),
  }
}

/**
 * A family that lists no permissions is kept.
 */
function startsNoAgents({ permissions = [] }: Pick<SessionToolFamily, 'permissions'>): boolean {
  return !permissions.includes('agents.spawn')
}
