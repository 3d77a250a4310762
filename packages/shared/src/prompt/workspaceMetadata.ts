export interface WorkspaceInfo {
  rootPath: string
  /** The folder's name. */
  hint?: string
  /** Each as "origin: https://...". */
  associatedRemoteUrls?: readonly string[]
  latestGitCommitHash?: string
  latestGitBranchName?: string
}

/** Opens every description of a workspace, and so tells that a text already has one. */
export const WORKSPACE_CONFIGURATION_MARKER = '# Workspace Configuration'

/** Describes a workspace to the model, as JSON text. Remote addresses lose the user names and tokens inside them. */
export function processWorkspaceInfo(info: WorkspaceInfo): string {
  const { rootPath, hint, associatedRemoteUrls, latestGitCommitHash, latestGitBranchName } = info
  return describeWorkspace(rootPath, {
    hint,
    associatedRemoteUrls: associatedRemoteUrls?.map(removeRemoteUser),
    latestGitCommitHash,
    latestGitBranchName,
  })
}

/** The section of a system prompt that describes the workspace. */
export function buildWorkspaceMetadata(rootPath: string, workspaceName?: string, metadata = ''): string {
  const given = metadata.trim()
  if (given.includes(WORKSPACE_CONFIGURATION_MARKER)) return given
  const hint = workspaceName || rootPath.split(/[\\/]/).at(-1) || rootPath
  return `\n${WORKSPACE_CONFIGURATION_MARKER}\n${given ? metadata : describeWorkspace(rootPath, { hint })}`
}

function describeWorkspace(rootPath: string, description: Omit<WorkspaceInfo, 'rootPath'>): string {
  return JSON.stringify({ workspaces: { [rootPath]: description } }, null, 2)
}

/** The user "git" of an SSH address is nobody's name, and the address needs it. */
function removeRemoteUser(remote: string): string {
  return remote
    .replace(/(:\/\/)(?!git@)[^\s/?#]+@/, '$1') // https://name:token@host/path
    .replace(/(^|\s)(?!git@)[^\s@/:]+@(?=[^\s/:]+:)/, '$1') // name@host:path
}
