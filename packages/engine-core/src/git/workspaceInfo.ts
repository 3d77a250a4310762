import { basename, resolve } from 'node:path'
import { formatError, processWorkspaceInfo, type WorkspaceInfo } from '@loomdesk/engine-shared'
import { mayHaveRepository } from './repositorySettings.ts'
import { runGit } from './runGit.ts'
import { GitError } from './startGit.ts'

interface WorkspaceInfoError {
  message: string
  /** The name of its class. */
  errorType: string
}

export interface WorkspaceDiagnostics {
  info: WorkspaceInfo
  vcsType: 'git' | 'none'
  /** The first thing that could not be read. */
  error?: WorkspaceInfoError
}

export interface WorkspaceMetadata {
  workspaceInfo: WorkspaceInfo
  /** For the model. */
  workspaceMetadata: string
  durationMs: number
  vcsType: WorkspaceDiagnostics['vcsType']
  initError?: WorkspaceInfoError
}

export async function buildWorkspaceMetadataWithInfo(cwd: string): Promise<WorkspaceMetadata> {
  const started = performance.now()
  const { info, vcsType, error } = await generateWorkspaceInfoWithDiagnostics(cwd)
  return {
    workspaceInfo: info,
    workspaceMetadata: processWorkspaceInfo(info),
    durationMs: performance.now() - started,
    vcsType,
    ...(error && { initError: error }),
  }
}

/** Says where an agent is: in which folder, and of which repository. Never fails: what cannot be read is absent. */
export async function generateWorkspaceInfoWithDiagnostics(workspacePath: string): Promise<WorkspaceDiagnostics> {
  const rootPath = resolve(workspacePath)
  const hint = basename(rootPath)
  const info: WorkspaceInfo = { rootPath, ...(hint !== '' && { hint }) }
  if (!mayHaveRepository(rootPath)) return { info, vcsType: 'none' }
  const git = async (...args: string[]) => (await runGit(rootPath, args)).stdout.trim()
  try {
    if ((await git('rev-parse', '--is-inside-work-tree')) !== 'true') return { info, vcsType: 'none' }
  } catch (error) {
    const isPlainFolder = error instanceof GitError && error.message.startsWith('fatal: not a git repository')
    return { info, vcsType: 'none', ...(!isPlainFolder && { error: toWorkspaceInfoError(error) }) }
  }
  const [remotes, commit, branch] = await Promise.allSettled([
    git('remote', '--verbose'),
    git('rev-parse', 'HEAD'),
    git('branch', '--show-current'),
  ])
  const failure = [remotes, commit, branch].find((reading) => reading.status === 'rejected')
  const urls = remotes.status === 'fulfilled' ? readRemotes(remotes.value) : []
  return {
    info: {
      ...info,
      ...(urls.length > 0 && { associatedRemoteUrls: urls }),
      ...(commit.status === 'fulfilled' && commit.value !== '' && { latestGitCommitHash: commit.value }),
      ...(branch.status === 'fulfilled' && branch.value !== '' && { latestGitBranchName: branch.value }),
    },
    vcsType: 'git',
    ...(failure && { error: toWorkspaceInfoError(failure.reason) }),
  }
}

/** The branch alone. Nothing outside of repositories, and where a commit is checked out that is no branch's. */
export async function readBranch(cwd: string): Promise<string | undefined> {
  if (!mayHaveRepository(cwd)) return undefined
  try {
    return (await runGit(cwd, ['branch', '--show-current'])).stdout.trim() || undefined
  } catch (error) {
    if (error instanceof GitError) return undefined
    throw error
  }
}

/** Git names the address to fetch from before the one to push to. */
function readRemotes(text: string): string[] {
  const urls = new Map<string, string>()
  for (const [, name = '', url = ''] of text.matchAll(/^(.+?)\t(.+) \((?:fetch|push)\)/gm)) {
    // Many addresses hold a token, which neither a model nor a hook needs to know.
    if (!urls.has(name)) urls.set(name, url.replace(/^(https?:\/\/)[^/]+@/i, '$1'))
  }
  return [...urls].map(([name, url]) => `${name}: ${url}`)
}

function toWorkspaceInfoError(error: unknown): WorkspaceInfoError {
  return { message: formatError(error), errorType: error instanceof Error ? error.name : typeof error }
}
