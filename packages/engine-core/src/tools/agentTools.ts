import { isAbsolute } from 'node:path'
import { isPathInside, isReadOnlyTool, isRecord, type AgentTool, type ToolPolicies } from '@loomdesk/engine-shared'
import { resolveRealPath } from '../access/index.ts'

/** What a sub-agent may do with the workspace. */
export interface AgentScopeRequest {
  readOnly?: boolean
  /** The files and folders that it may write, relative to the workspace; none for an empty list. */
  ownedPaths?: readonly string[]
}

/** Takes away the tools with which an agent could go beyond its part of the work. */
export function scopeAgentTools(
  tools: readonly AgentTool[],
  { readOnly, ownedPaths }: AgentScopeRequest,
  cwd: string | undefined,
): AgentTool[] {
  if (readOnly || ownedPaths?.length === 0) return tools.filter(isReadOnlyTool)
  if (!ownedPaths) return [...tools]
  if (!cwd) throw new Error('Scoped agents require a workspace.')

  const root = resolveRealPath(cwd)
  const owned = ownedPaths.map((path) => resolveOwnedPath(path, root))
  return tools.flatMap((tool) => {
    if (isReadOnlyTool(tool)) return [tool]
    const isEditor = tool.name === 'editor' && tool.declaration?.owner === 'application'
    return isEditor ? [scopeEditor(tool, owned, cwd)] : []
  })
}

function resolveOwnedPath(path: string, root: string): string {
  const isRelative = !isAbsolute(path) && !/^[a-z]:/i.test(path) && !path.split(/[/\\]/).includes('..')
  if (!isRelative) throw new Error(`Invalid agent write scope: ${path}`)
  const realPath = resolveRealPath(path, root)
  if (!isPathInside(root, realPath)) throw new Error(`Agent write scope escapes its workspace: ${path}`)
  return realPath
}

function scopeEditor(editor: AgentTool, owned: readonly string[], cwd: string): AgentTool {
  return {
    ...editor,
    execute: async (input, context) => {
      if (!isRecord(input) || typeof input.path !== 'string') throw new Error('Scoped edit requires a file path.')
      // As the editor itself finds the file. From a link to the workspace, ".." leads elsewhere than from there.
      const realPath = resolveRealPath(input.path, cwd)
      if (!owned.some((path) => isPathInside(path, realPath))) {
        throw new Error(`File is outside the agent write scope: ${input.path}`)
      }
      return editor.execute(input, context)
    },
  }
}

export interface ConfiguredAgentTools {
  /** The tools that the agent declares; all of the session when absent. */
  tools?: readonly string[]
  skills?: readonly string[]
}

/** The tools that a configured agent may use. */
export function filterToolsForConfiguredAgent(tools: readonly AgentTool[], agent: ConfiguredAgentTools): AgentTool[] {
  if (!agent.tools) return [...tools]
  const allowed = new Set(agent.tools.map(resolveConfiguredAgentToolName))
  if (agent.skills) allowed.add('skills')
  return tools.filter((tool) => allowed.has(resolveConfiguredAgentToolName(tool.name)))
}

/** People write names in any case, and cannot know with which of its two tools a model edits. */
function resolveConfiguredAgentToolName(name: string): string {
  const toolName = name.trim().toLowerCase()
  return toolName === 'apply_patch' ? 'editor' : toolName
}

/** Drops the tools that the policies switch off. */
export function filterAvailableTools(tools: readonly AgentTool[], policies: ToolPolicies = {}): AgentTool[] {
  return tools.filter(({ name }) => {
    const policy = Object.hasOwn(policies, name) ? policies[name] : policies['*']
    return policy?.enabled !== false
  })
}
