import { z } from 'zod'
import { channel, LOCAL, ofSession, SessionInput, type ChannelArea } from '../contract.ts'
import { setting, type SettingValues } from '../setting.ts'

/** What has changed in a folder since the last commit. */
export interface GitStatus {
  /** Empty where a commit is checked out that is no branch's. */
  branch: string
  /** Commits that the branch has and its upstream has not. */
  ahead: number
  behind: number
  /** Lines, without those of new files. */
  added: number
  removed: number
  /** With the new files. */
  changedFiles: number
  newFiles: number
  clean: boolean
}

export interface ChangedFile {
  /** Relative to the session's folder, as all paths here. */
  path: string
  /** Where a renamed file was before. */
  previousPath?: string
  kind: 'added' | 'modified' | 'deleted' | 'renamed'
  /** Lines. */
  added: number
  removed: number
  /** Its lines cannot be shown. */
  isBinary?: true
  /** A merge has left both versions in it. */
  isInConflict?: true
}

export interface ChangedLines {
  files: ChangedFile[]
  /** Unified, and absent when it would be very long. */
  diff?: string
  /** The diff holds only as many lines as a person reads at first. The whole one can be asked for. */
  isBeginning?: true
}

export interface GitCommit {
  hash: string
  /** Its first line. */
  message: string
  author: string
  committedAt: number
}

const text = z.string().trim()

/** The author of the commits that are made here. Git's own holds unless both are set. */
export const commitAuthorName = setting('git.authorName', { schema: text, default: '', travels: 'value' })
export const commitAuthorEmail = setting('git.authorEmail', { schema: text, default: '', travels: 'value' })
/** Whether commits name a second author, and whom. */
export const isCoAuthored = setting('git.coAuthoredBy', { schema: z.boolean(), default: false, travels: 'value' })
export const coAuthor = setting('git.coAuthoredByTrailer', { schema: text, default: '', travels: 'value' })
/** "{{message}}" stands for what the person has written. Without it, the template comes first. */
export const commitTemplate = setting('git.commitTemplate', { schema: text, default: '', travels: 'value' })

const reading = { permission: LOCAL, remote: ofSession('read') }
const writing = { permission: 'project:launch', remote: ofSession('write') } as const

/** Those of a session are about its folder alone, also where that is a part of a repository. */
export const gitChannels = {
  /** Null where the folder belongs to no repository. */
  'git:status': channel(reading, SessionInput).answers<GitStatus | null>(),
  /** New files are among them, ignored ones are not. */
  'git:changes': channel(reading, SessionInput).answers<ChangedFile[]>(),
  /**
   * Like `git:changes`, with the changed lines. With `beginning`, the answer to many lines comes at once and holds the
   * first.
   */
  'git:changedLines': channel(
    reading,
    SessionInput.extend({ beginning: z.literal(true).optional() }),
  ).answers<ChangedLines>(),
  /** Answers what has changed in these files, as a unified diff. */
  'git:diff': channel(
    reading,
    SessionInput.extend({
      files: z.array(z.strictObject({ path: z.string().min(1), previousPath: z.string().min(1).optional() })).min(1),
    }),
  ).answers<string>(),
  /** The repository's hooks that a commit runs, by their names. */
  'git:commitHooks': channel(reading, SessionInput).answers<string[]>(),
  'git:commit': channel(writing, SessionInput.extend({ message: z.string().trim().min(1) })).answers<{
    hash: string
  }>(),
  /** Brings back what was last committed. New files go to the system's trash. */
  'git:discard': channel(writing, SessionInput).answers<void>(),
  /** The newest first. */
  'git:log': channel(reading, SessionInput.extend({ limit: z.int().positive().max(1000) })).answers<GitCommit[]>(),
  /** The branch that was committed to last comes first. */
  'git:branchesForPath': channel(
    { permission: LOCAL, remote: 'files:read' },
    z.strictObject({ projectPath: z.string().min(1) }),
  ).answers<string[]>(),
} satisfies ChannelArea<'git'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof gitChannels> {}
  interface SessionEventPayloads {
    /** Changes in the session's folder were committed, discarded or taken back. */
    'git-changed': Record<string, never>
  }
  interface Settings extends SettingValues<
    typeof commitAuthorName | typeof commitAuthorEmail | typeof isCoAuthored | typeof coAuthor | typeof commitTemplate
  > {}
}
