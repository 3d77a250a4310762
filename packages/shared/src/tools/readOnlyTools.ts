/**
 * The built-in tools that merely look at the workspace or the conversation. A failed call of one of them may be made
 * again without being asked, and a read-only agent keeps them. Nothing that writes, runs, clicks or goes to the network
 * belongs here.
 */
const readOnlyTools: ReadonlySet<string> = new Set([
  'glob',
  'read_files',
  'search_codebase',
  'search_history',
  'workspace_lsp',
])

export function isReadOnlyAgentTool(toolName: string): boolean {
  return readOnlyTools.has(toolName)
}
