/*
 * Takes sessions that work in worktree copies through their whole life, with real git repositories
 * on disk. beforeEach opens a new agent world, plugs jobs and worktrees into it and commits two
 * files to the project. Tests then create copies, change them with git or plain writes, and bring
 * the work back or delete the session. Some call the services directly, others go through
 * world.invoke as the interface would. The results are read from git and the disk as well as from
 * the return values, since most rules here are about work that must not be lost.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import { openJobs } from '../jobs/index.ts'
import type { SessionManager } from '../sessions/index.ts'
import { openWorktrees } from './index.ts'
import { createRepository, gitIn } from '../../../test/support/repository.ts'

let world: Awaited<ReturnType<typeof openAgentWorld>>
let sessions: SessionManager
let worktrees: ReturnType<typeof openWorktrees>
let jobs: ReturnType<typeof openJobs>
let projectPath: string
let repository: ReturnType<typeof createRepository>

beforeEach(async () => {
  world = await openAgentWorld(
    {},
    {
      openMore(needs) {
        jobs = openJobs({ ...needs, resolveRemoteHost: (host) => ({ host }) })
        // The jobs service is handed over as a function, so it is looked up when it is needed and
        // not while the world is being opened.
        worktrees = openWorktrees({ ...needs, getJobs: () => jobs.service })
        return { jobs, worktrees }
      },
    },
  )
  sessions = world.sessions
  await world.invoke('session:list')
  projectPath = world.project
  repository = createRepository(projectPath, { 'a.txt': 'one\n', 'app/b.txt': 'one\n' })
})

/**
 * The number of stored sessions makes the branch name: loom/mend-0 first, then loom/mend-1. Calls
 * have to be awaited one by one, or two would read the same number and ask for the same branch.
 */
const create = (input: { projectPath?: string; baseBranch?: string; providerId?: string } = {}) =>
  worktrees.copies.createSession({
    projectPath,
    kind: 'session',
    environmentId: 'local',
    createWorktree: true,
    worktreeBranch: `loom/mend-${sessions.store.records().length}`,
    ...input,
  })
const listBranches = () => repository.git('branch', '--format=%(refname:short)').split('\n')
/**
 * Leaving removeWorktree out means that the person has decided nothing, so work in the copy is
 * kept; true gives it up.
 */
const remove = (sessionId: string, removeWorktree?: boolean) =>
  sessions.endings.deleteSession(sessionId, removeWorktree)

test('A session in a copy works in its own folder of it, and what it has done comes back with one step', async () => {
  // What LoomDesk keeps among the documents is no change of the person.
  repository.write({
    'a.txt': 'of the person\n',
    'new.txt': '',
    'docs/loom/orders.xlsx': '',
    'docs/artefactos/a.pdf': '',
  })
  // Of the four files, a.txt and new.txt count. The two under docs/loom and docs/artefactos do
  // not.
  expect(await worktrees.copies.preview(projectPath)).toEqual({ branch: 'main', changes: 2 })
  // The session starts in a subfolder of the repository, so its workspace must be the same
  // subfolder of the copy.
  const { id, workspaceRoot, worktreePath = '', ...session } = await create({ projectPath: join(projectPath, 'app') })
  expect(session).toMatchObject({ projectPath: join(projectPath, 'app'), branch: 'loom/mend-0', baseBranch: 'main' })
  expect(workspaceRoot).toBe(join(worktreePath, 'app'))

  repository.write({ 'b.txt': 'two\n', 'c.txt': 'new\n' }, workspaceRoot)
  expect(await worktrees.copies.findWork(id)).toEqual({ changes: 2, commits: 0, ignored: [] })
  // The title of the session becomes the subject of the commit that bringBack makes.
  sessions.changes.rename(id, 'Mend b')
  // The branch main has not moved since the copy was made, so git can go forward without a merge
  // commit.
  expect(await worktrees.copies.bringBack(id)).toEqual({ merged: true, fastForward: true })
  expect(repository.git('log', '-1', '--format=%s', '--name-only').split('\n')).toEqual([
    'Mend b',
    '',
    'app/b.txt',
    'app/c.txt',
  ])
  // The person's own uncommitted change to a.txt has to survive the merge, and it is not in the
  // commit above.
  expect(readFileSync(join(projectPath, 'a.txt'), 'utf8')).toBe('of the person\n')
  expect(await worktrees.copies.findWork(id)).toEqual({ changes: 0, commits: 0, ignored: [] })
})

test('Work does not come back without the files of a repository that the agent has made', async () => {
  const { id: sessionId, worktreePath = '' } = await create()
  // For a repository inside another, git records just a commit id, so its files would not come
  // along with the merge.
  createRepository(join(worktreePath, 'web'), { 'index.html': 'Hello' })
  const refusal = 'whose files would stay behind: web'
  const bringBack = () => world.invoke('worktree:bringBack', { sessionId })
  await expect(bringBack()).rejects.toThrow(refusal)
  // Once committed, web is a clean entry in the copy and no longer an open change. The preview and
  // the merge must still find it.
  gitIn(worktreePath, 'add', '--all', '--no-warn-embedded-repo')
  gitIn(worktreePath, 'commit', '--quiet', '--message=Begin the website')
  await expect(world.invoke('worktree:previewBringBack', { sessionId })).rejects.toThrow(refusal)
  await expect(bringBack()).rejects.toThrow(refusal)

  // Without the index entry and its own .git folder, web holds ordinary files that can be
  // committed like any others.
  gitIn(worktreePath, 'rm', '--cached', '--quiet', 'web')
  rmSync(join(worktreePath, 'web/.git'), { recursive: true })
  await bringBack()
  expect(readFileSync(join(projectPath, 'web/index.html'), 'utf8')).toBe('Hello')
})

test('Before an agent merges a copy, people read whose work it is and which branch gets it', async () => {
  const sessionId = await world.create('auto')
  const draft = { projectPath, kind: 'session' as const, environmentId: 'local', title: 'Mend b' }
  const metadata = { parentSessionId: sessionId }
  const child = await worktrees.copies.createSession({ ...draft, worktreeBranch: 'loom/b' }, { metadata })
  repository.commit({ 'b.txt': '' }, child.worktreePath)
  // The script loads the tool first and then calls it twice, once for the refusal and once for the
  // approval.
  const load = { call: 'tool_search', input: { name: 'integrate_worktree', load: true } }
  const merge = { call: 'integrate_worktree', input: { childSessionId: child.id } }
  world.server.play({ merge: [load, merge, merge, 'Merged.'] })
  await world.invoke('session:send', { sessionId, text: 'merge' })
  const input = { name: 'Mend b', branch: 'loom/b', baseBranch: 'main', childSessionId: child.id }
  // The second round begins with b.txt still missing, which shows that the refusal merged nothing.
  for (const decision of ['deny', 'allow'] as const) {
    // The card appears some time after the message is sent, so it is polled for.
    const readCards = async () => (await world.invoke('session:snapshot', { sessionId })).active.approvals
    await expect.poll(readCards).toMatchObject([{ input }])
    expect(existsSync(join(projectPath, 'b.txt'))).toBe(false)
    const { approvalId = '' } = (await readCards())[0] ?? {}
    await world.invoke('approval:resolve', { sessionId, approvalId, decision })
  }
  await expect.poll(() => world.readTexts(sessionId)).toContain('Merged.')
  expect(existsSync(join(projectPath, 'b.txt'))).toBe(true)
})

test("Before work comes back, people see its files and commits, and which hooks run with the agent's changes", async () => {
  const { id: sessionId, worktreePath } = await create()
  repository.write({ '.hooks/commit-msg': 'exit 0' })
  chmodSync(join(projectPath, '.hooks/commit-msg'), 0o755)
  // This commit moves main past the start of the copy, so bringing back needs a merge commit. The
  // hooks folder is set afterwards, so the hook does not run for this commit.
  repository.commit({ 'later.txt': '' })
  repository.git('config', 'core.hooksPath', '.hooks')
  repository.commit({ 'a.txt': 'two\n' }, worktreePath)
  const preview = () => world.invoke('worktree:previewBringBack', { sessionId })
  // The file goes from one line to another, which git counts as one line added and one removed.
  const files = [{ path: 'a.txt', kind: 'modified', added: 1, removed: 1 }]
  const hooks = ['commit-msg']
  expect(await preview()).toMatchObject({ files, commits: [{ message: 'Change' }], isUncommitted: false, hooks })

  // Git passes over hook files that are not executable, so these two change nothing in the list
  // until chmod below.
  repository.write({ '.hooks/pre-commit': 'exit 0', '.hooks/post-merge': '' }, worktreePath)
  expect((await preview()).hooks).toEqual(hooks)
  for (const name of ['pre-commit', 'post-merge']) chmodSync(join(worktreePath ?? '', '.hooks', name), 0o755)
  // The new hooks exist only in the copy so far, yet they would run once its work is merged, so
  // people have to see them beforehand.
  expect(await preview()).toMatchObject({ isUncommitted: true, hooks: ['pre-commit', 'post-merge', 'commit-msg'] })
  expect((await preview()).files.map(({ path }) => path)).toEqual(['.hooks/post-merge', '.hooks/pre-commit', 'a.txt'])
  await world.invoke('worktree:bringBack', { sessionId, message: 'Add hooks' })
  // HEAD^2 is the side of the copy in the merge commit. Its open changes became a commit of their
  // own, on top of the one already there.
  expect(repository.git('log', '--format=%s', '-2', 'HEAD^2')).toBe('Add hooks\nChange')
  expect(await world.invoke('worktree:listCommits', { sessionId })).toEqual([])

  // The record still names main as its base. The list of commits is then empty, while the preview
  // must say what is missing.
  repository.git('branch', '--move', 'trunk')
  expect(await world.invoke('worktree:listCommits', { sessionId })).toEqual([])
  await expect(preview()).rejects.toThrow('There is no branch "main"')
})

test('What people keep for agents without committing it holds in a copy, and is not brought back', async () => {
  // The rules are committed, so git ignores the same files in the copy.
  repository.commit({ '.gitignore': '.tarvo\n.env\n' })
  const kept = { '.tarvo/rules/own.md': 'Be brief.', '.tarvo/permissions.json': '{}' }
  repository.write({ ...kept, '.env': 'KEY=1', 'AGENTS.md': 'Not committed yet.' })
  const { id, worktreePath = '' } = await create()
  // Git would not carry an ignored folder over, so .tarvo must have been copied separately. The
  // other two files stay behind: .env is ignored and AGENTS.md is not committed.
  expect(readFileSync(join(worktreePath, '.tarvo/rules/own.md'), 'utf8')).toBe('Be brief.')
  expect(['.tarvo/permissions.json', '.env', 'AGENTS.md'].map((name) => existsSync(join(worktreePath, name)))).toEqual([
    true,
    false,
    false,
  ])
  // Files that were copied in and not touched are no work of the agent. The edit below turns the
  // same folder into something that would be lost.
  expect(await worktrees.copies.findWork(id)).toEqual({ changes: 0, commits: 0, ignored: [] })
  repository.write({ '.tarvo/rules/own.md': 'Be very brief.' }, worktreePath)
  expect(await worktrees.copies.findWork(id)).toMatchObject({ ignored: ['.tarvo/'] })
})

test('There is no copy of what the last commit does not hold', async () => {
  repository.write({ 'notes/x.txt': '', '.gitignore': 'notes' })
  const empty = createRepository(join(world.root, 'empty'), {})
  // In turn: a folder that is not committed, a repository made without files, a folder above the
  // projects and one that does not exist.
  for (const folder of [join(projectPath, 'notes'), empty.folder, world.root, join(world.root, 'missing')]) {
    expect(await worktrees.copies.preview(folder)).toBeNull()
  }
  // With the project as the whole PATH no git program is found. The preview answers null as
  // before, but creating and listing must name the cause.
  vi.stubEnv('PATH', projectPath)
  onTestFinished(() => void vi.unstubAllEnvs())
  expect(await worktrees.copies.preview(projectPath)).toBeNull()
  await expect(create()).rejects.toThrow('Git is not installed')
  await expect(worktrees.manager.listWorktrees(projectPath)).rejects.toThrow('Git is not installed')
})

test('A session that cannot be created leaves no copy and no branch', async () => {
  await expect(create({ providerId: 'gone' })).rejects.toThrow('requires providerId and modelId together')
  await expect(create({ baseBranch: 'gone' })).rejects.toThrow('There is no branch "gone"')
  const { store } = sessions
  // The failure comes when the record is saved, so whatever was made for the session by then has
  // to be taken back.
  store.add = () => {
    throw new Error('The disk is full.')
  }
  await expect(create()).rejects.toThrow('The disk is full.')
  expect(listBranches()).toEqual(['main'])
  expect(await worktrees.manager.listWorktrees(projectPath)).toHaveLength(1)
})

test('A copy whose process died while it was made is cleared away by the next start', async () => {
  const { worktreePath = '' } = await create()
  const kept = await create()
  // Git sets a lock with this reason while it adds a worktree, so this is what a process leaves
  // when it dies halfway.
  repository.git('worktree', 'lock', '--reason', 'initializing', worktreePath)
  const journals = join(world.dataDir, 'worktree-creations')
  mkdirSync(journals, { recursive: true })
  for (const branch of ['loom/mend-0', 'loom/mend-1']) {
    // Linux gives out no process id above 2 ** 22, so this one belongs to no running process.
    const record = { pid: 2 ** 22 + 1, projectPath, branch }
    writeFileSync(join(journals, `${branch.slice(-1)}.json`), JSON.stringify(record))
  }
  // Both branches have a journal, but from here only loom/mend-1 has a session. The start must
  // clear the first away and keep the second.
  sessions.store.remove(sessions.store.records().find(({ branch }) => branch === 'loom/mend-0')!.id)
  await worktrees.start()
  expect(listBranches()).toEqual(['loom/mend-1', 'main'])
  expect([existsSync(worktreePath), existsSync(kept.worktreePath ?? '')]).toEqual([false, true])
})

test('An unfinished copy that cannot be cleared away holds up neither the start nor work on other branches', async () => {
  const journals = join(world.dataDir, 'worktree-creations')
  mkdirSync(journals, { recursive: true })
  // The person has gone to that branch in the project itself.
  repository.git('checkout', '--quiet', '-b', 'loom/taken')
  const record = { pid: 2 ** 22 + 1, projectPath, branch: 'loom/taken' }
  writeFileSync(join(journals, 'taken.json'), JSON.stringify(record))
  await worktrees.start()
  const draft = { projectPath, kind: 'session', environmentId: 'local', createWorktree: true } as const
  const createOn = (worktreeBranch: string) =>
    worktrees.copies.createSessionOnBranch({ ...draft, worktreeBranch, baseBranch: 'main' }, {})
  expect(await createOn('loom/plan')).toMatchObject({ branch: 'loom/plan' })
  // The branch is in use in the project folder, which is no copy, so no session may be given that
  // folder as one.
  await expect(createOn('loom/taken')).rejects.toThrow('outside LoomDesk managed storage')
})

test('A copy goes with its last session, unless it holds work that the person has not given up', async () => {
  // One copy without work, one with an open change and one with a commit of its own.
  const [idle, changed, ahead] = [await create(), await create(), await create()]
  repository.write({ 'a.txt': 'two\n' }, changed.worktreePath)
  repository.commit({ 'a.txt': 'three\n' }, ahead.worktreePath)
  // The copy of one of its agents begins with that work.
  repository.git('branch', 'loom/agent-1', ahead.branch ?? '')
  for (const { id } of [idle, changed, ahead]) expect((await remove(id)).failures).toEqual([])
  // Only loom/mend-0, the branch of the idle copy, has gone with its session.
  expect(listBranches()).toEqual(['loom/agent-1', 'loom/mend-1', 'loom/mend-2', 'main'])
  expect(gitIn(changed.worktreePath ?? '', 'status', '--porcelain')).toBe('M a.txt')

  const given = await create()
  repository.commit({ 'a.txt': 'four\n' }, given.worktreePath)
  const { store, creation } = sessions
  const draft = creation.draft({ projectPath, kind: 'session', environmentId: 'local' })
  const { workspaceRoot, workspaceRoots } = store.requireRecord(given.id)
  // The second session records the folder but no worktreePath, so it can be found only by where it
  // works. Even a given-up copy stays while that session uses it.
  creation.add({ ...draft, workspaceRoot, workspaceRoots })
  await remove(given.id, true)
  expect(existsSync(workspaceRoot)).toBe(true)
})

test('A copy with files that git ignores is not empty, unless these are installed packages', async () => {
  repository.commit({ '.gitignore': 'out\n.env\nnode_modules\n' })
  const [kept, removed] = [await create(), await create()]
  // The files are the same in both copies, so the two ways of deleting can be compared.
  for (const { worktreePath } of [kept, removed]) {
    repository.write({ 'out/report': 'x', 'app/.env': 'x', 'app/node_modules/a/index.js': '' }, worktreePath)
  }
  // Git names an ignored folder as a whole, hence out/ without the report. Installed packages are
  // left out because they can be fetched again.
  const ignored = ['app/.env', 'out/']
  expect(await worktrees.copies.findWork(kept.id)).toEqual({ changes: 0, commits: 0, ignored })
  // Deleting the session without a decision must keep the ignored files, although there are no
  // changes or commits.
  await remove(kept.id)
  expect(existsSync(join(kept.worktreePath ?? '', 'out/report'))).toBe(true)

  const path = removed.worktreePath ?? ''
  await expect(world.invoke('worktree:remove', { path })).rejects.toThrow(
    'holds files that git ignores: app/.env, out/',
  )
  // The same removal goes through once the person has accepted the loss of these files.
  await world.invoke('worktree:remove', { path, withIgnored: true })
  expect(existsSync(path)).toBe(false)
})

test('What sessions would lose that are deleted together counts once for each copy that nobody else uses', async () => {
  const [own, shared] = [await create(), await create()]
  for (const { worktreePath } of [own, shared]) repository.write({ 'new.txt': '' }, worktreePath)
  const { store, creation } = sessions
  const draft = creation.draft({ projectPath, kind: 'session', environmentId: 'local' })
  const { workspaceRoot, workspaceRoots, worktreePath, branch } = store.requireRecord(shared.id)
  // This session shares the copy of another, so the copy is lost only when both are deleted.
  const { id } = creation.add({ ...draft, workspaceRoot, workspaceRoots, worktreePath, branch })
  const count = (...sessionIds: string[]) => world.invoke('worktree:findWorkOfDeleted', { sessionIds })
  // The shared copy does not count, since the third session still uses it: one copy with one new
  // file is lost.
  expect(await count(own.id, shared.id)).toMatchObject({ copies: 1, changes: 1 })
  // With all its users in the list the shared copy counts too, and once, not twice. The last
  // session works in no copy and adds nothing.
  expect(await count(own.id, shared.id, id, await world.create())).toMatchObject({ copies: 2, changes: 2 })
})

test('What runs in a copy ends with it, and goes on where the copy has to stay', async () => {
  const { id: sessionId, worktreePath: path = '' } = await create()
  // The command outlasts the test, so a change of status can come only from the removal.
  const process = { command: 'sleep 600' }
  const { jobId } = jobs.service.start({ sessionId, name: 'Server', process, cwd: join(path, 'app') })
  const readStatus = () => jobs.service.getForSession(jobId, sessionId).status
  repository.write({ 'new.txt': '' }, path)
  // The refusal has to come before anything is stopped, or the job would be lost although the copy
  // stays.
  await expect(world.invoke('worktree:remove', { path })).rejects.toThrow('has uncommitted changes')
  expect(readStatus()).toBe('running')
  rmSync(join(path, 'new.txt'))
  await world.invoke('worktree:remove', { path })
  expect([readStatus(), existsSync(path)]).toEqual(['cancelled', false])
})

test('The copy of a deleted session stays when it or its project cannot be found, unless the person gives it up', async () => {
  const [kept, given, missing] = [await create(), await create(), await create()]
  const storage = join(world.dataDir, 'worktrees')
  // With the storage folder moved away the copy cannot be found, as on a drive that is not
  // connected.
  renameSync(storage, `${storage}-elsewhere`)
  expect((await remove(missing.id)).failures).toEqual([])
  renameSync(`${storage}-elsewhere`, storage)
  // Git can work in the copy once it is back, so deleting the session did not drop the worktree's
  // registration.
  expect(gitIn(missing.workspaceRoot, 'status', '--porcelain')).toBe('')

  // Without the project git cannot say what work the copies hold, so only an explicit decision may
  // delete one.
  renameSync(projectPath, `${projectPath}-moved`)
  expect((await remove(kept.id)).failures).toEqual([])
  expect((await remove(given.id, true)).failures).toEqual([])
  expect([kept, given].map(({ workspaceRoot }) => existsSync(workspaceRoot))).toEqual([true, false])
})
