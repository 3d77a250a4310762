/*
 * Runs commit and push against a repository on disk in the cases where the branch stays here, goes
 * out, or fails to go out. `publish` does both steps in the order the application uses, and the
 * cases build on each other's commits and remotes.
 */
import { join } from 'node:path'
import { deniedCommands } from '@loomdesk/ipc/areas/permission'
import { expect, test } from 'vitest'
import { createRepository, gitIn } from '../../../../test/support/repository.ts'
import { openTestBase } from '../../../../test/support/serviceBase.ts'
import { openApprovals } from '../../approvals/index.ts'
import { Confirmations } from '../../confirmations/index.ts'
import { commitTask, pushBranch } from './publishBranch.ts'

test('a finished task is committed and published, unless there is no way or the person forbids it', async () => {
  const base = openTestBase()
  const { gate: approvals } = openApprovals({
    ...base,
    confirmations: new Confirmations(base),
    sessions: { getSession: () => undefined, setPendingApproval() {} },
  })
  const repository = createRepository(join(base.root, 'shop'))
  const remote = join(base.root, 'remote.git')
  repository.git('checkout', '--quiet', '-b', 'plan/shop')
  const publish = async (name = 'origin') => {
    await commitTask(base, repository.folder, 'Pay "now"')
    return pushBranch({ ...base, approvals }, { worktreePath: repository.folder, branch: 'plan/shop', remote: name })
  }
  const head = () => repository.git('rev-parse', 'HEAD')

  repository.write({ 'paid.txt': '' })
  // No remote exists yet, so nothing is pushed, but the commit is made all the same.
  expect(await publish()).toBeUndefined()
  expect(repository.git('log', '-1', '--format=%s')).toBe('chore: completa tarea "Pay "now""')

  // What another member has written into the plan is no option of git's.
  repository.git('init', '--quiet', '--bare', remote)
  repository.git('remote', 'add', 'origin', remote)
  // The name is not among the configured remotes, so it never gets into a push.
  expect(await publish(`--receive-pack=touch ${join(base.root, 'ran')}`)).toBeUndefined()
  await base.config.set(deniedCommands, ['git push'])
  expect(await publish()).toBeUndefined()
  // The remote is still empty after both refusals.
  expect(gitIn(remote, 'branch')).toBe('')

  await base.config.set(deniedCommands, [])
  const first = head()
  expect(await publish()).toBe(first)
  expect(gitIn(remote, 'rev-parse', 'plan/shop')).toBe(first)

  repository.git('remote', 'set-url', 'origin', join(base.root, 'gone'))
  repository.write({ 'sent.txt': '' })
  await expect(publish()).rejects.toThrow('does not appear to be a git repository')
  // The push failed after the commit, so the head has moved and the work waits here for the next
  // push.
  expect(head()).not.toBe(first)
})
