import { z } from 'zod'
import { channel, LOCAL, ofSession, SessionInput, type ChannelArea } from '../contract.ts'
import { setting, type SettingValues } from '../setting.ts'
import type { ChangedFile, GitCommit } from './git.ts'
import type { SessionSummary } from './session.ts'

/** The folder below which each project has one for its copies. Without it, they lie in the data directory. */
export const worktreesRoot = setting('git.worktreesRoot', {
  schema: z.string('git.worktreesRoot must be a string.').nullable(),
  default: null,
  // Copies in a place that nobody chose would be lost from sight.
  mustBeValid: true,
})

/** A checkout of a project's repository, the project itself included. */
export interface Worktree {
  path: string
  /** Empty while no branch is checked out. */
  branch: string
  commitHash: string
  /** It is the one that was asked about. */
  isCurrent: boolean
  isBare: boolean
  isDetached: boolean
  isLocked: boolean
}

export interface IntegrationResult {
  merged: true
  /** The base branch had no changes of its own, so there is no merge commit. */
  fastForward: boolean
}

/** What a new session's copy would begin with. */
export interface CopyPreview {
  /** Empty while none is checked out. */
  branch: string
  /** How many uncommitted changes it would lack. */
  changes: number
}

/** What would be lost with a copy. */
export interface UnmergedWork {
  /** Files and new folders that are not committed. */
  changes: number
  /** Commits that no other branch has. */
  commits: number
  /** Files and folders that git ignores, where these count. Installed packages never do. */
  ignored?: string[]
}

/** What the branch gets from which a session's copy began. */
export interface ReturningWork {
  /** All that differs from there, whether it is committed or not. */
  files: ChangedFile[]
  /** Those that the branch lacks, the newest first. */
  commits: GitCommit[]
  /** Some of it has to be committed first. */
  isUncommitted: boolean
  /** The repository's hooks that run with it, by their names. */
  hooks: string[]
}

const ProjectInput = z.strictObject({ projectPath: z.string().min(1) })

const changing = { permission: 'project:launch', remote: 'local-only' } as const

export const worktreeChannels = {
  'worktree:list': channel({ permission: LOCAL, remote: 'files:read' }, ProjectInput).answers<Worktree[]>(),
  'worktree:create': channel(changing, ProjectInput.extend({ newBranch: z.string().trim().min(1) })).answers<{
    path: string
    branch: string
  }>(),
  /** Refused while it holds work that is nowhere else. */
  'worktree:remove': channel(
    changing,
    // Without the project, git still lists one whose folder is lost.
    z.strictObject({
      path: z.string().min(1),
      projectPath: z.string().min(1).optional(),
      /** The person gives up what git ignores there. */
      withIgnored: z.literal(true).optional(),
    }),
  ).answers<void>(),
  /** Merges the branch of a worktree into the base branch, where that is checked out. */
  'worktree:integrate': channel(
    changing,
    z.strictObject({ worktreePath: z.string().min(1), baseBranch: z.string().min(1) }),
  ).answers<IntegrationResult>(),
  /** Answers null for a folder of which there can be no copy. */
  'worktree:preview': channel({ permission: LOCAL, remote: 'files:read' }, ProjectInput).answers<CopyPreview | null>(),
  /** What a session has in its copy that is not merged, whoever else works there. Null without a copy. */
  'worktree:findWork': channel(
    { permission: LOCAL, remote: ofSession('read') },
    SessionInput,
  ).answers<UnmergedWork | null>(),
  /** What would be lost with sessions that are deleted together, and the number of their copies that hold some. */
  'worktree:findWorkOfDeleted': channel(
    { permission: LOCAL, remote: 'files:read' },
    z.strictObject({ sessionIds: z.array(z.string().min(1)) }),
  ).answers<UnmergedWork & { copies: number }>(),
  /** The commits in a session's copy that the branch lacks from which it began, the newest first. None without a copy. */
  'worktree:listCommits': channel({ permission: LOCAL, remote: ofSession('read') }, SessionInput).answers<
    GitCommit[]
  >(),
  'worktree:previewBringBack': channel(
    { permission: LOCAL, remote: ofSession('read') },
    SessionInput,
  ).answers<ReturningWork>(),
  /** Commits what a session has done in its copy, and merges it where the copy began. */
  'worktree:bringBack': channel(
    { permission: 'project:launch', remote: ofSession('write') },
    // Without a message, the commit gets the title of the session.
    SessionInput.extend({ message: z.string().trim().min(1).optional() }),
  ).answers<IntegrationResult>(),
} satisfies ChannelArea<'worktree'>

export const workspaceChangeChannels = {
  /** Lets a session at rest work in another folder. Its project stays the same. */
  'session:changeWorkspace': channel(
    { permission: 'project:launch', remote: 'local-only' },
    SessionInput.extend({ path: z.string().min(1) }),
  ).answers<SessionSummary | null>(),
} satisfies ChannelArea<'session'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof worktreeChannels>, Contracts<typeof workspaceChangeChannels> {}
  interface Settings extends SettingValues<typeof worktreesRoot> {}
}
