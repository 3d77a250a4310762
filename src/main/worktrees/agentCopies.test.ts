/*
 * Tries out agents' copies with real git repositories and worktrees. Each test creates copies for
 * a session, changes files in them as an agent would, and then calls finish or removeAll. The
 * command in the last line of the answer from finish is run in the session's folder, to show that
 * the changes really can be taken over.
 */
import { execSync } from 'node:child_process'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { FolderStore } from '../folders/index.ts'
import { AgentCopies } from './agentCopies.ts'
import { createRepository } from '../../../test/support/repository.ts'
import { UnfinishedCopies } from './unfinishedCopies.ts'
import { WorktreeFolders } from './worktreeFolders.ts'
import { WorktreeManager } from './worktreeManager.ts'

/**
 * The session works in the subfolder "app", not at the root of the repository. So a copy's folder
 * and its path differ, and mistakes between the two show up.
 */
function openCopies() {
  const base = openTestBase()
  const projectPath = join(base.root, 'shop')
  const repository = createRepository(projectPath, { 'app/a.txt': 'one\n', 'app/b.txt': 'one\n', 'c.txt': '' })
  const workspaceRoot = join(projectPath, 'app')
  const manager = new WorktreeManager({
    ...base,
    folders: new WorktreeFolders({ ...base, folders: new FolderStore(base) }),
  })
  const copies = new AgentCopies({
    manager,
    unfinished: new UnfinishedCopies(base),
    // Every session id gets the same folder, so a test can name sessions freely.
    getSession: () => ({ projectPath, workspaceRoot }),
  })
  return { copies, repository, workspaceRoot, projectPath }
}

test('An agent finds in its copy what its session has not committed, and its own changes can be taken over', async () => {
  const { copies, repository, workspaceRoot } = openCopies()
  // With the removal below, this covers a changed file, an untracked one and a deleted one.
  repository.write({ 'app/a.txt': 'two\n', 'app/new.txt': 'new\n' })
  rmSync(join(workspaceRoot, '../c.txt'))
  const before = repository.git('status', '--porcelain')
  const copy = await copies.create('session')
  expect(readFileSync(join(copy.folder, 'a.txt'), 'utf8')).toBe('two\n')
  expect([existsSync(join(copy.folder, 'new.txt')), existsSync(join(copy.path, 'c.txt'))]).toEqual([true, false])
  // Making the copy must leave the session's own index and files as they were.
  expect(repository.git('status', '--porcelain')).toBe(before)

  repository.write({ 'a.txt': 'two\nthree\n', 'made.txt': 'made\n' }, copy.folder)
  const text = await copies.finish(copy)
  // Git names the files from the root of the repository, hence "app/", although the agent worked
  // inside that folder.
  expect(text).toContain('M\tapp/a.txt\nA\tapp/made.txt\n')
  execSync(text?.split('\n').at(-1) ?? '', { cwd: workspaceRoot })
  const read = (name: string) => readFileSync(join(workspaceRoot, name), 'utf8')
  // The line "two" was never committed. The patch fits because the copy began from the session's
  // files as they were, not from the last commit.
  expect([read('a.txt'), read('made.txt')]).toEqual(['two\nthree\n', 'made\n'])
})

test('A copy goes when its agent has changed nothing, or with its session when that gives up the work', async () => {
  const { copies, repository, projectPath } = openCopies()
  repository.write({ 'c.txt': 'not committed' })
  // The uncommitted c.txt belongs to the starting point, so it does not count as the agent's
  // change.
  expect(await copies.finish(await copies.create('session'))).toBeUndefined()
  // One line means that the branch of the copy went together with its folder.
  expect(repository.git('branch').split('\n')).toHaveLength(1)

  const [idle, changed] = [await copies.create('session'), await copies.create('session')]
  repository.write({ 'a.txt': 'changed' }, changed.folder)
  const session = { sessionId: 'session', projectPath }
  await copies.removeAll({ ...session, isForced: false })
  // Without force, the copy with a change stays even though finish was not called for it.
  expect([existsSync(idle.path), existsSync(changed.path)]).toEqual([false, true])
  await copies.removeAll({ ...session, isForced: true })
  expect(repository.git('branch').split('\n')).toHaveLength(1)
})

test('A repository that an agent has made is named, and stays when the session goes', async () => {
  const { copies, repository, projectPath, workspaceRoot } = openCopies()
  // This one exists before the copy is made, unlike those that are created in the copy below.
  createRepository(join(workspaceRoot, 'own'), { 'a.txt': '' })
  const copy = await copies.create('session')
  repository.write({ 'own/a.txt': 'changed' }, copy.folder)
  createRepository(join(copy.folder, 'web'), { 'index.html': '' })
  createRepository(join(copy.folder, 'empty'), {})
  const named = `Git takes no files from this folder, so copy it: ${join(copy.folder, 'web')}`
  expect(await copies.finish(copy)).toContain(named)

  repository.write({ 'a.txt': 'two\n' }, copy.folder)
  // Once committed, the inner repository is an entry in the copy's own history, and a patch would
  // carry that entry but none of its files.
  repository.git('-C', copy.path, 'add', '--no-warn-embedded-repo', 'app/web')
  repository.git('-C', copy.path, 'commit', '--all', '--message=Begin the website')
  const text = await copies.finish(copy)
  // The match runs on without a gap, so "app/web" cannot stand among the changed files just before
  // a.txt.
  expect(text).toContain(`${named}\nIt has changed these files:\nM\tapp/a.txt\nThe copy`)
  execSync(text?.split('\n').at(-1) ?? '', { cwd: workspaceRoot })
  await copies.removeAll({ sessionId: 'session', projectPath, isForced: false })
  // The change to a.txt has been taken over, but the repository made there is reason enough to
  // keep the copy.
  expect(existsSync(join(copy.folder, 'web/index.html'))).toBe(true)
})

test('Copies stay when another session goes whose id begins like that of theirs', async () => {
  const { copies, projectPath } = openCopies()
  // The first eight characters of both ids are "release ", so a branch prefix cut straight from
  // the id would be the same for both.
  const [own, other] = [await copies.create('release 1'), await copies.create('release 2')]
  await copies.removeAll({ sessionId: 'release 1', projectPath, isForced: true })
  expect([existsSync(own.path), existsSync(other.path)]).toEqual([false, true])
})

test('A copy whose changes were taken over goes with its session, also when they were committed', async () => {
  const { copies, repository, workspaceRoot, projectPath } = openCopies()
  repository.write({ 'app/b.txt': 'not committed\n' })
  // Both start from the same files, including the uncommitted b.txt.
  const [taken, partly] = [await copies.create('session'), await copies.create('session')]
  repository.write({ 'a.txt': 'two\n' }, taken.folder)
  // One change is committed in the copy and the next is not. The patch has to hold both, so finish
  // compares with the base and not with the copy's last commit.
  repository.git('-C', taken.path, 'commit', '--all', '--message=Two')
  repository.write({ 'made.txt': 'made\n' }, taken.folder)
  // Its a.txt will match the session's folder later, while more.txt exists nowhere else.
  repository.write({ 'a.txt': 'two\n', 'more.txt': 'more\n' }, partly.folder)
  const text = await copies.finish(taken)
  execSync(text?.split('\n').at(-1) ?? '', { cwd: workspaceRoot })
  repository.git('add', '--all')
  // The project now has the changes under a commit of its own, so the histories differ and only
  // the contents can show that nothing is missing.
  repository.git('commit', '--message=Taken over')

  const trace = join(projectPath, '.git/trace')
  // The worktrees share this configuration. An external diff would leave the trace file and then
  // fail, so the check has to produce its patch without it.
  repository.git('config', 'diff.external', `touch '${trace}'; false`)
  await copies.removeAll({ sessionId: 'session', projectPath, isForced: false })
  expect(existsSync(trace)).toBe(false)
  // The patch of the first copy can be reversed in the project. That of the second cannot, because
  // more.txt is not there.
  expect([existsSync(taken.path), existsSync(partly.path)]).toEqual([false, true])
})
