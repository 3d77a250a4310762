/*
 * Takes a finished task from the worktree to the remote in two separate steps, which lets a caller
 * guard the commit without holding that guard during the push. Neither step catches what git
 * throws; an undefined commit means that the remote is not configured or the push is forbidden.
 */
import { runGit } from '@loomdesk/engine-core/git'
import { gitService } from '../../git/index.ts'
import type { ApprovalGate } from '../../approvals/index.ts'
import type { ServiceBase } from '../../service/index.ts'

const PUSH_LIMIT_MS = 5 * 60 * 1000

type Needs = Pick<ServiceBase, 'log'> & { approvals: Pick<ApprovalGate, 'isCommandForbidden'> }

export interface PublishedBranch {
  worktreePath: string
  branch: string
  remote: string
}

/** Commits what the worktree holds, unless the agent has done so itself. */
export async function commitTask(
  { config, log }: Pick<ServiceBase, 'config' | 'log'>,
  worktreePath: string,
  title: string,
): Promise<void> {
  const { clean } = await gitService.statusDetailed(worktreePath)
  if (clean) {
    log.info({ worktreePath }, 'publishTaskCommit: árbol limpio, nada que commitear')
    return
  }
  const { hash } = await gitService.commit(worktreePath, { message: `chore: completa tarea "${title}"` }, config)
  log.info({ worktreePath, commit: hash }, 'publishTaskCommit: commit creado')
}

/** Answers the commit up to which the branch is published now, or nothing where it is to stay here. Fails as git does. */
export async function pushBranch(
  { approvals, log }: Needs,
  { worktreePath, branch, remote }: PublishedBranch,
): Promise<string | undefined> {
  const { stdout: remotes } = await runGit(worktreePath, ['remote'])
  // A whole line has to match, so an option put in place of a remote's name is turned down here.
  if (!remotes.split('\n').includes(remote)) {
    log.warn({ worktreePath, remote }, 'publishTaskCommit: sin remoto configurado')
    return undefined
  }
  const push = ['push', remote, branch, '--set-upstream']
  if (approvals.isCommandForbidden(`git ${push.join(' ')}`)) {
    log.warn({ worktreePath, remote }, 'publishTaskCommit: git push is forbidden, the commit stays here')
    return undefined
  }
  // Read before the push: a commit made while it runs is then not reported as published.
  const commit = await gitService.headSha(worktreePath)
  await runGit(worktreePath, push, { asPerson: true, signal: AbortSignal.timeout(PUSH_LIMIT_MS) })
  return commit
}
