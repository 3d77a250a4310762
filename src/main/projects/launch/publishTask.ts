/*
 * Commits a finished task and pushes its branch in one call. A clean worktree skips the commit but
 * still goes on to the push, so commits made earlier go out too. A missing remote, a forbidden
 * push and a failed one are logged and answered with undefined, whereas an error from the status,
 * the commit or the remote list reaches the caller.
 */
import { runGit } from '@loomdesk/engine-core'
import { formatError } from '@loomdesk/engine-shared'
import { gitService } from '../../git/index.ts'
import type { ApprovalGate } from '../../approvals/index.ts'
import type { ServiceBase } from '../../service/index.ts'

const PUSH_LIMIT_MS = 5 * 60 * 1000

interface Needs extends Pick<ServiceBase, 'config' | 'log'> {
  approvals: Pick<ApprovalGate, 'isCommandForbidden'>
}

interface FinishedTask {
  worktreePath: string
  branch: string
  remote: string
  title: string
}

/** Commits what the worktree holds and pushes its branch. Answers the published commit, or nothing when it stays here. */
export async function publishTask({ approvals, config, log }: Needs, task: FinishedTask): Promise<string | undefined> {
  const { worktreePath, branch, remote, title } = task
  const { clean } = await gitService.statusDetailed(worktreePath)
  if (clean) log.info({ worktreePath }, 'publishTaskCommit: árbol limpio, nada que commitear')
  else {
    const { hash } = await gitService.commit(worktreePath, { message: `chore: completa tarea "${title}"` }, config)
    log.info({ worktreePath, commit: hash }, 'publishTaskCommit: commit creado')
  }
  const { stdout: remotes } = await runGit(worktreePath, ['remote'])
  if (!remotes.split('\n').includes(remote)) {
    log.warn({ worktreePath, remote }, 'publishTaskCommit: sin remoto configurado')
    return undefined
  }
  const push = ['push', remote, branch, '--set-upstream']
  // The check sees the whole command, such as `git push origin plan/shop --set-upstream`.
  if (approvals.isCommandForbidden(`git ${push.join(' ')}`)) {
    log.warn({ worktreePath, remote }, 'publishTaskCommit: git push está prohibido, el commit se queda aquí')
    return undefined
  }
  const commit = await gitService.headSha(worktreePath)
  try {
    await runGit(worktreePath, push, { asPerson: true, signal: AbortSignal.timeout(PUSH_LIMIT_MS) })
  } catch (error) {
    // The commit stays on the local branch, so a later push takes it along.
    log.error({ worktreePath, remote, pushError: formatError(error) }, 'publishTaskCommit: push falló')
    return undefined
  }
  return commit
}
