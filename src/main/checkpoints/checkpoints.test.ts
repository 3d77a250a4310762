/*
 * Lets a scripted agent work in a real git repository and checks what an undo brings back, keeps
 * or refuses. `openWorld` makes the repository and a session; a test writes files as the person
 * would, and the agent's commands run while `ask` waits for the turn. Then `rewind:apply` takes
 * back files and messages, or `checkpoint:restore` the files alone, to where the run numbered
 * `checkpointRunCount`, from 0, began. The order of writes and turns matters in these tests,
 * because when a file changed decides whether the change counts as the person's or the agent's.
 */
import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import type { AnswerPart } from '../../../test/support/modelServer/index.ts'
import { createRepository } from '../../../test/support/repository.ts'
import { pngPicture } from '../../../test/support/picture.ts'

/** A session in a repository, or in a folder of it. */
async function openWorld(workspace = '.') {
  // An object, since the function below reads it at each call: a test can switch it while the
  // application is open.
  const background = { isBusy: false }
  const openMore = () => ({ background: { sessionModule: { isBusy: () => background.isBusy } } })
  const world = await openAgentWorld({}, { openMore })
  const { project: repository, invoke, dataDir } = world
  const folder = join(repository, workspace)
  // Names an author with each call, so that commits work on a machine where git has none set.
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b.example', ...args], { cwd: repository }).toString()
  mkdirSync(folder, { recursive: true })
  git('init', '--quiet', '--initial-branch=main')
  const sessionId = await world.create('yolo', folder)
  return {
    ...world,
    background,
    sessionId,
    repository,
    git,
    // Paths here and in `read`, `has` and `remove` start at the repository, while the agent's
    // commands and the reports start at the workspace. With `packages/web`, the agent's `a.txt` is
    // `packages/web/a.txt` here.
    write(path: string, content: string | Buffer) {
      mkdirSync(dirname(join(repository, path)), { recursive: true })
      writeFileSync(join(repository, path), content)
    },
    read: (path: string) => readFileSync(join(repository, path)),
    has: (path: string) => existsSync(join(repository, path)),
    remove: (path: string) => rmSync(join(repository, path)),
    journalPath: join(dataDir, 'checkpoints', sessionId, 'rewind.json'),
    ask: (text: string) => world.ask(sessionId, text),
    countMessages: async () => (await invoke('session:readMessages', { sessionId })).length,
  }
}

const run = (...commands: string[]): AnswerPart => ({ call: 'run_commands', input: { commands } })

/**
 * `old_text` is undefined where there is no passage to replace, as for a new file.
 */
const edit = (path: string, old_text: string | undefined, new_text: string): AnswerPart => {
  return { call: 'editor', input: { path, old_text, new_text } }
}

// Windows has no such permission bits to compare.
test.skipIf(process.platform === 'win32')('what only its owner can read stays so after an undo', async () => {
  const { ask, git, invoke, read, repository, server, sessionId, write } = await openWorld()
  // Git itself records only whether a file is executable: 0o600 and 0o644 are the same to it. The
  // rest of these modes has to be kept in another way.
  const modes: Record<string, number> = {
    'committed.pem': 0o600,
    'changed.txt': 0o600,
    'keys/deleted.txt': 0o600,
    'keys/group.txt': 0o640,
    'script.sh': 0o700,
    'open.txt': 0o644,
    '.env': 0o600,
  }
  write('.gitignore', '.env\n')
  for (const [path, mode] of Object.entries(modes)) {
    write(path, 'old')
    // A mode given on creation would be narrowed by the umask; `chmodSync` sets it exactly.
    chmodSync(join(repository, path), mode)
  }
  git('add', 'committed.pem')
  git('commit', '--quiet', '--message=First')
  // Covers a file changed in place, files deleted, and one deleted and made anew with another
  // mode. `.env` is ignored, so the agent also edits it with the editor before this command
  // deletes it.
  const change = 'rm -r keys committed.pem open.txt .env; echo new >> changed.txt; rm script.sh; echo new > script.sh'
  server.play([edit('.env', undefined, 'new'), run(change), 'Done.'])
  await ask('work')
  await invoke('rewind:apply', { sessionId, checkpointRunCount: 0 })
  // Drops the bits for the kind of file: 0o100600 becomes 0o600.
  const readMode = (path: string) => statSync(join(repository, path)).mode & 0o777
  expect(Object.fromEntries(Object.keys(modes).map((path) => [path, readMode(path)]))).toEqual(modes)
  // The folder went with its files and is made anew with the usual mode, not one as narrow as
  // theirs.
  expect(readMode('keys')).toBe(0o755)
  expect(Object.keys(modes).map((path) => read(path).toString())).toEqual(Array(7).fill('old'))
})

test('a first turn that edits, creates, deletes and commits files is taken back, and the next one works', async () => {
  const world = await openWorld()
  const { ask, countMessages, git, has, invoke, read, remove, server, sessionId, write } = world
  const picture = Buffer.from(pngPicture(), 'base64')
  write('edited.txt', 'before\n')
  write('deleted.png', picture)
  write('untouched.txt', 'committed\n')
  write('.gitignore', 'ignored\n')
  git('add', '.')
  git('commit', '--quiet', '--message=First')
  // From here on the person's work is in no commit: a changed file, an untracked one and an
  // ignored one. Going back to the last commit would lose it.
  write('untouched.txt', 'not committed\n')
  write('own.txt', 'untracked\n')
  write('ignored', 'ignored\n')
  git('add', 'untouched.txt')

  // The agent commits midway and writes `more.txt` afterwards, so the undo has to take back
  // committed and uncommitted work alike.
  const work = run(
    'echo after > edited.txt; mkdir new; echo new > new/created.txt; rm deleted.png; printf x > own.txt',
    'git add --all; git -c user.name=B -c user.email=b@b.example commit --quiet --message=Agent; echo more > more.txt',
  )
  server.play({ work: [work, 'Done.'], next: ['Here I am.'] })
  await ask('work')
  const report = await invoke('rewind:preview', { sessionId, checkpointRunCount: 0 })
  // Files that the undo deletes are listed too, such as `new/created.txt`. `untouched.txt` is not,
  // though it differs from the first commit, because the turn left it alone.
  const filesRestored = ['deleted.png', 'edited.txt', 'more.txt', 'new/created.txt', 'own.txt']
  expect(report).toEqual({ messagesRemoved: 4, filesRestored, blockedReasons: [] })
  expect(await invoke('rewind:apply', { sessionId, checkpointRunCount: 0 })).toEqual(report)

  expect(read('deleted.png').equals(picture)).toBe(true)
  expect(['edited.txt', 'own.txt', 'untouched.txt', 'ignored'].map((path) => read(path).toString())).toEqual([
    'before\n',
    'untracked\n',
    'not committed\n',
    'ignored\n',
  ])
  // The folder `new` goes as well, once nothing is left in it.
  expect([has('new'), has('more.txt')]).toEqual([false, false])
  // An undo changes files, not history: the agent's commit stays. It took in all that was staged,
  // so nothing is staged now.
  expect(git('log', '--format=%s', 'main')).toBe('Agent\nFirst\n')
  expect(git('diff', '--cached', '--name-only')).toBe('')
  const { session, turns } = await invoke('session:snapshot', { sessionId })
  expect([session.state, turns, await countMessages()]).toEqual(['idle', [], 0])

  await ask('next')
  // The model gets the new message alone, with nothing of the conversation that was taken back.
  // The run count begins at 0 again too.
  expect(server.requests.at(-1)?.turns.map(({ text }) => text)).toEqual([expect.stringContaining('next')])
  expect(await invoke('checkpoint:list', { sessionId })).toMatchObject([{ runCount: 0, nextMessage: 'next' }])
  remove('own.txt')
  await invoke('session:delete', { sessionId })
  // Deleting the session removes the refs that hold its captures, so they no longer keep those
  // objects from git's clearing.
  expect(git('for-each-ref', 'refs/tarvo')).toBe('')
})

test('sessions and their undo go on without the list of the engine, which knows of all once it is back', async () => {
  const { ask, dataDir, invoke, read, restart, server, sessionId } = await openWorld()
  server.play([run('echo 1 >> a.txt'), 'One.', run('echo 2 >> a.txt'), 'Two.'])
  await ask('first')
  const list = join(dataDir, 'sessions.db')
  // A folder in place of the file can be neither opened as a database nor replaced by a new one,
  // so the next turn has to do without.
  await restart(() => {
    renameSync(list, `${list}.away`)
    mkdirSync(list)
  })
  await ask('second')
  // The list that comes back was moved away before the second turn and cannot know of it. Both
  // runs have to appear all the same.
  await restart(() => {
    rmSync(list, { recursive: true })
    renameSync(`${list}.away`, list)
  })
  await expect.poll(() => invoke('checkpoint:list', { sessionId })).toMatchObject([{ runCount: 0 }, { runCount: 1 }])
  await invoke('rewind:apply', { sessionId, checkpointRunCount: 1 })
  expect(read('a.txt').toString()).toBe('1\n')
})

test('what somebody has changed since, a turn that runs and an agent in the background keep everything as it is', async () => {
  const { ask, background, countMessages, invoke, read, server, sessionId, write } = await openWorld()
  write('a.txt', 'a\n')
  // The second script runs its command and then waits for an answer that never comes, so that turn
  // stays running until it is stopped.
  server.play({ work: [run('echo b >> a.txt'), 'Done.'], wait: [run('echo c >> a.txt'), [{ wait: Infinity }]] })
  await ask('work')
  // Written after the last turn, so no capture holds this line and an undo would lose it. Hence
  // the refusal, with file and messages left as they were.
  write('a.txt', 'a\nb\nmine\n')
  const undo = () => invoke('rewind:apply', { sessionId, checkpointRunCount: 0 })
  await expect(undo()).rejects.toThrow('No se puede deshacer: workspace_dirty')
  expect([read('a.txt').toString(), await countMessages()]).toEqual(['a\nb\nmine\n', 4])

  // Sent without `ask`, which would wait for the end of a turn that does not end by itself.
  await invoke('session:send', { sessionId, text: 'wait' })
  await expect.poll(() => read('a.txt').toString()).toBe('a\nb\nmine\nc\n')
  await expect(undo()).rejects.toThrow('The agent is working.')
  await expect(invoke('checkpoint:restore', { sessionId, checkpointRunCount: 0 })).rejects.toThrow('is working')
  await invoke('session:stop', { sessionId })
  expect(read('a.txt').toString()).toBe('a\nb\nmine\nc\n')

  // The session itself is idle by now, so only the work in the background can be what refuses this
  // undo.
  background.isBusy = true
  await expect(invoke('rewind:apply', { sessionId, checkpointRunCount: 1 })).rejects.toThrow('is working')
  background.isBusy = false

  // The line was there when the next message was sent, so it is no work of that turn.
  await invoke('rewind:apply', { sessionId, checkpointRunCount: 1 })
  // Only `c` was the second turn's work. The 4 messages that remain are those of the first.
  expect([read('a.txt').toString(), await countMessages()]).toEqual(['a\nb\nmine\n', 4])
  // Undoing the same run again finds nothing left to do, and that is no error.
  expect(await invoke('rewind:preview', { sessionId, checkpointRunCount: 1 })).toEqual({
    messagesRemoved: 0,
    filesRestored: [],
    blockedReasons: [],
  })
})

test('files that only the person has changed between the turns outlive every undo', async () => {
  const { ask, invoke, git, has, read, server, sessionId, write } = await openWorld('packages/web')
  const own = ['a.txt', 'new/own.txt'].map((name) => `packages/web/${name}`)
  write(own[0]!, 'a\n')
  write('packages/web/shared.txt', 's\n')
  git('add', '.')
  git('commit', '--quiet', '--message=First')
  const names = ['one', 'two', 'three']
  const scripts = names.map((name) => [name, [run(`echo ${name} >> shared.txt; echo ${name} > ${name}.txt`), 'Done.']])
  server.play(Object.fromEntries(scripts))
  await ask('one')
  // Written between two turns, unlike a change after the last one, so the next turn's capture
  // holds it and tells it from the agent's work.
  write(own[0]!, 'mine\n')
  await ask('two')
  write(own[1]!, 'mine\n')
  write('packages/web/shared.txt', 'both\n')
  await ask('three')

  const undo = (checkpointRunCount: number) => invoke('rewind:apply', { sessionId, checkpointRunCount })
  // Goes back to the start of `two`. `a.txt` was changed before that and is not mentioned;
  // `new/own.txt` came later and is kept. `shared.txt` was changed by both sides, so it goes back
  // but is named once more in `filesShared`.
  expect(await undo(1)).toMatchObject({
    filesRestored: ['shared.txt', 'three.txt', 'two.txt'],
    filesKept: ['new/own.txt'],
    filesShared: ['shared.txt'],
  })
  // From the start of `one`, the change to `a.txt` also lies within the range, so now it is among
  // the files kept.
  expect(await undo(0)).toMatchObject({ filesRestored: ['one.txt', 'shared.txt'], filesKept: ['a.txt', 'new/own.txt'] })
  expect(own.map((path) => read(path).toString())).toEqual(['mine\n', 'mine\n'])
  expect(read('packages/web/shared.txt').toString()).toBe('s\n')
  expect(names.filter((name) => has(`packages/web/${name}.txt`))).toEqual([])

  // To go back with the files alone still means all of them.
  await ask('one')
  // Falls between the two turns, like the changes above that were kept. Here it is lost:
  // `checkpoint:restore` brings back `mine`, as it was when `one` began.
  write(own[0]!, 'later\n')
  await ask('two')
  await invoke('checkpoint:restore', { sessionId, checkpointRunCount: 0 })
  expect(read(own[0]!).toString()).toBe('mine\n')
})

test.each(['.', 'packages/web'])('files that git ignored before a turn outlive its undo in %s', async (workspace) => {
  const { ask, invoke, has, read, server, sessionId, write } = await openWorld(workspace)
  const inWorkspace = (path: string) => join(workspace, path)
  write(inWorkspace('node_modules/a/index.js'), 'a\n')
  write(inWorkspace('sub/.gitignore'), '.env\n')
  write(inWorkspace('sub/.env'), 'KEY=1\n')
  // With `sub/.gitignore` gone, `sub/.env` is no longer ignored and looks like a file that the
  // turn has created. Deleting it would lose what no capture holds.
  const work = run('rm sub/.gitignore; echo dist > .gitignore; echo new > new.txt')
  server.play({ work: [work, 'Done.'] })
  // The second round starts from what the first has restored, so it also shows that a turn works
  // after an undo.
  for (const channel of ['rewind:apply', 'checkpoint:restore'] as const) {
    await ask('work')
    await invoke(channel, { sessionId, checkpointRunCount: 0 })
    expect(read(inWorkspace('sub/.env')).toString()).toBe('KEY=1\n')
    expect(read(inWorkspace('sub/.gitignore')).toString()).toBe('.env\n')
    expect(['node_modules/a/index.js', '.gitignore', 'new.txt'].map((path) => has(inWorkspace(path)))).toEqual([
      true,
      false,
      false,
    ])
  }
})

test('an agent in one folder of a repository leaves the others alone, and so does the undo', async () => {
  const { ask, git, invoke, read, server, sessionId, write } = await openWorld('packages/web')
  write('packages/api/a.txt', 'a\n')
  write('packages/web/a.txt', 'a\n')
  git('add', '.')
  git('commit', '--quiet', '--message=First')
  server.play({ work: [run('echo b > a.txt'), 'Done.'] })
  await ask('work')
  // Changes after the turn, but outside the session's folder, so they do not block the undo as
  // they would within it.
  write('packages/api/a.txt', 'mine\n')
  write('packages/api/b.txt', 'mine\n')
  git('add', 'packages/api/a.txt')
  const { filesRestored } = await invoke('rewind:apply', { sessionId, checkpointRunCount: 0 })
  expect(filesRestored).toEqual(['a.txt'])
  expect(read('packages/web/a.txt').toString()).toBe('a\n')
  // `M` in the first column means staged: the undo has left the repository's own index alone. The
  // agent's file is missing here because it equals the commit again.
  expect(git('status', '--porcelain')).toBe('M  packages/api/a.txt\n?? packages/api/b.txt\n')
})

test('an undo that was cut short is finished, unless somebody has changed something else since', async () => {
  const { ask, countMessages, invoke, journalPath, read, has, remove, server, sessionId, write } = await openWorld()
  for (const name of ['a', 'b', 'c', 'd', 'mine']) write(name, 'before\n')
  server.play({ work: [run('for name in a b c d; do echo after > $name; done; echo e > e'), 'Done.'] })
  await ask('work')
  const { messages } = await invoke('session:snapshot', { sessionId })
  const [{ ref: target } = { ref: '' }] = await invoke('checkpoint:list', { sessionId })
  // `target` is the state to go back to, and `before` the one that the undo set out from. Its ref
  // is the same up to the last slash, with `turn-end` behind it.
  const plan = { before: target.replace(/[^/]+$/, 'turn-end'), target, messageId: messages[0]?.id }
  // As it is when git is killed: one file is done, one is missing, and one is empty.
  writeFileSync(journalPath, JSON.stringify({ sessionId: `run:${sessionId}:0`, startedAt: 7, phase: 'files', plan }))
  // `a` already has its old content, `b` is missing and `c` is empty. `d` still has the agent's
  // content and `e` still exists, as if their turn had not come.
  write('a', 'before\n')
  remove('b')
  write('c', '')

  expect(await invoke('rewind:pendingCheck', { sessionId })).toEqual({ pending: true, runCount: 0, startedAt: 7 })
  // No turn has touched this file, so its change cannot come from the undo that was cut short, and
  // going on is refused until it is put back.
  write('mine', 'changed\n')
  const resume = () => invoke('rewind:resolvePending', { sessionId, action: 'resume' })
  await expect(resume()).rejects.toThrow('workspace_dirty')
  write('mine', 'before\n')
  // `a` was done before and is not listed again; `e` is listed because it is deleted.
  expect(await resume()).toMatchObject({ filesRestored: ['b', 'c', 'd', 'e'] })
  expect(['a', 'b', 'c', 'd', 'mine'].map((name) => read(name).toString())).toEqual(Array(5).fill('before\n'))
  expect([has('e'), await countMessages()]).toEqual([false, 0])
  expect(await invoke('rewind:pendingCheck', { sessionId })).toEqual({ pending: false })
})

test('the files alone go back to any message, and the conversation stays', async () => {
  const { ask, countMessages, invoke, read, server, sessionId, write } = await openWorld()
  write('a.txt', '0\n')
  server.play({ one: [run('echo 1 > a.txt'), 'One.'], two: [run('echo 2 > a.txt'), 'Two.'] })
  await ask('one')
  await ask('two')
  expect(await invoke('checkpoint:list', { sessionId })).toMatchObject([
    { runCount: 0, nextMessage: 'one' },
    { runCount: 1, nextMessage: 'two', messageIndex: 0 },
  ])
  await invoke('checkpoint:restore', { sessionId, checkpointRunCount: 1 })
  // Two turns of 4 messages each are still there, though the file is back to where the second
  // began.
  expect([read('a.txt').toString(), await countMessages()]).toEqual(['1\n', 8])
  // What the application has put back is nobody's change.
  await invoke('rewind:apply', { sessionId, checkpointRunCount: 0 })
  expect([read('a.txt').toString(), await countMessages()]).toEqual(['0\n', 0])
})

test('a session can be deleted while it waits for an approval, without a word in the log', async () => {
  const { create, dataDir, invoke, logged, server } = await openWorld()
  // In this mode the command waits for an approval, so the session is deleted in the middle of a
  // turn.
  const sessionId = await create('ask')
  server.play({ go: [run('touch new.txt')] })
  await invoke('session:send', { sessionId, text: 'go' })
  await expect.poll(async () => (await invoke('session:list')).some((one) => one.pendingApproval)).toBe(true)
  expect(await invoke('session:delete', { sessionId })).toMatchObject({ failures: [] })
  expect(logged).toEqual([])
  // The turn that was broken off must not make the session's folder anew after it was deleted.
  expect(existsSync(join(dataDir, 'checkpoints', sessionId))).toBe(false)
})

test('a session of an earlier version keeps line ends, and large files stay as they are', async () => {
  const { ask, dataDir, git, invoke, project, read, has, server, sessionId, write } = await openWorld()
  const root = join(dataDir, 'checkpoints', sessionId)
  // With this rule git turns CRLF into LF when it takes a text file in, which is what the captures
  // must not do.
  write('.gitattributes', '* text=auto\n')
  for (const name of ['run.bat', 'other.bat']) write(name, 'one\r\ntwo\r\n')
  git('add', '.')
  git('commit', '--quiet', '--message=First')
  // The limit is 50 MiB. `big` shrinks from 60 to 0, `grows` passes the limit from 40 to 60, and
  // `built` is new with 70. `truncate` sets a size without writing the content.
  const work = [run(': > big; truncate -s 60M grows; truncate -s 70M built; printf "three\\r\\n" >> run.bat'), 'Done.']
  server.play({ old: [run('touch old.txt; printf "x\\r\\n" >> other.bat'), 'Done.'], work })
  await ask('old')
  await invoke('checkpoint:list', { sessionId })
  // Git has changed the line ends of what earlier versions kept.
  for (const ref of git('for-each-ref', '--format=%(refname)', 'refs/tarvo').trim().split('\n')) {
    // Builds each state anew: empties the index, checks out the files of the ref, takes them in
    // with LF, and points the ref to a commit of the result.
    git('read-tree', '--empty')
    git('checkout', '--force', ref, '--', '.')
    git('add', '--renormalize', '.')
    git('update-ref', ref, git('commit-tree', git('write-tree').trim(), '-m', 'Files').trim())
  }
  // The loop has used the repository's own index and working files, so both are put right before
  // the next turn.
  git('read-tree', 'HEAD')
  write('run.bat', 'one\r\ntwo\r\n')
  write('other.bat', 'one\r\ntwo\r\nx\r\n')
  // Leaves the session's folder with nothing but an index directly in it, whereas
  // `ExactRepository` puts its own into a sub-folder named by a hash.
  rmSync(root, { recursive: true })
  mkdirSync(root)
  copyFileSync(join(project, '.git/index'), join(root, 'index'))
  write('old.txt', '')

  for (const [name, size] of [
    ['big', 60],
    ['grows', 40],
  ] as const) {
    write(name, '')
    truncateSync(join(project, name), size * 2 ** 20)
  }
  await ask('work')
  // Too large at either end of the turn is enough to be left out. So `grows` stays at 60 though
  // its 40 would have fitted, and `built` is not deleted though the turn made it.
  const report = { filesRestored: ['run.bat'], filesTooLarge: ['big', 'built', 'grows'] }
  expect(await invoke('rewind:apply', { sessionId, checkpointRunCount: 1 })).toMatchObject(report)
  expect(read('run.bat').toString()).toBe('one\r\ntwo\r\n')
  expect(['big', 'grows', 'built'].map((name) => read(name).length / 2 ** 20)).toEqual([0, 60, 70])

  expect(await invoke('rewind:apply', { sessionId, checkpointRunCount: 0 })).toMatchObject({
    filesRestored: ['old.txt', 'other.bat'],
  })
  expect([has('old.txt'), has('big')]).toEqual([false, true])
  expect(read('run.bat').toString()).toBe('one\r\ntwo\r\n')
})

test('ignored files that an agent edits come back, unless the person has changed them since', async () => {
  const { ask, dataDir, git, has, invoke, read, server, sessionId, write } = await openWorld()
  write('.gitignore', '.env*\n')
  write('local.yml', 'port: 1\n')
  git('add', '.')
  git('commit', '--quiet', '--message=First')
  // Git now passes over changes to this tracked file. The edit below therefore has to be undone in
  // the same way as those of ignored files.
  git('update-index', '--skip-worktree', 'local.yml')
  for (const name of ['.env', '.env.test']) write(name, 'KEY=1\n')
  write('local.yml', 'port: 2\n')
  server.play({
    one: [edit('.env', 'KEY=1', 'KEY=2'), edit('.env.test', 'KEY=1', 'KEY=2'), 'Done.'],
    two: [
      edit('.env.test', 'KEY=mine', 'KEY=3'),
      edit('local.yml', '2', '3'),
      edit('.env.new', undefined, 'new'),
      'Done.',
    ],
  })
  await ask('one')
  // Both files were edited by the first turn. `.env` is not touched again, while the second turn
  // edits `.env.test` on top of this content.
  write('.env', 'KEY=mine\n')
  write('.env.test', 'KEY=mine\n')
  await ask('two')
  // What ignored files held can be secret, so their record is for the owner alone, and the last
  // check finds none of them among git's objects.
  expect(statSync(join(dataDir, 'checkpoints', sessionId, 'ignored.json')).mode & 0o777).toBe(0o600)
  // `.env.test` goes back only as far as the person's `KEY=mine`, not to `KEY=1`, although the
  // undo reaches behind the first turn. `.env` already has the person's content and is kept.
  const report = {
    filesRestored: [],
    ignoredFiles: { restored: ['.env.test', 'local.yml', '.env.new'], kept: ['.env'] },
  }
  expect(await invoke('rewind:apply', { sessionId, checkpointRunCount: 0 })).toMatchObject(report)
  expect(['.env', '.env.test', 'local.yml'].map((name) => read(name).toString())).toEqual([
    'KEY=mine\n',
    'KEY=mine\n',
    'port: 2\n',
  ])
  expect(has('.env.new')).toBe(false)
  expect(git('rev-list', '--objects', '--all')).not.toContain('.env')
})

test('nothing is taken back while another session works with the same files, whose undo would bring it back', async () => {
  const { ask, create, invoke, has, project, read, server, sessionId: first, write } = await openWorld()
  write('web/a.txt', 'before\n')
  // Waits for a file above its own folder, so the second session is certain to be running when the
  // first undo is tried.
  const work = run('while [ ! -e ../go ]; do sleep 0.1; done; echo b > b.txt')
  server.play({ one: [run('echo after > web/a.txt'), 'Done.'], two: [work, 'Done.'] })
  await ask('one')
  const second = await create('yolo', join(project, 'web'))
  const undo = (sessionId: string) => invoke('rewind:apply', { sessionId, checkpointRunCount: 0 })
  await invoke('session:send', { sessionId: second, text: 'two' })
  await expect.poll(async () => (await invoke('session:get', { sessionId: second }))?.state).toBe('running')
  await expect(undo(first)).rejects.toThrow('is working with these files')
  write('go', '')
  await expect.poll(() => has('web/b.txt')).toBe(true)
  // `b.txt` appears before the turn is over, and an undo would still be refused then.
  await expect.poll(async () => (await invoke('session:readTurns', { sessionId: second })).length).toBe(1)
  await undo(second)
  expect([has('web/b.txt'), read('web/a.txt').toString()]).toEqual([false, 'after\n'])
})

test('a turn that is tried again after a word in the middle of it is taken back whole', async () => {
  const { ask, has, invoke, server, sessionId, write } = await openWorld()
  server.play({
    work: [run('touch one; until [ -e go ]; do sleep 0.05; done')],
    quickly: [run('touch two'), { fail: 400 }, run('touch three'), 'Done.'],
  })
  // Not awaited yet: it settles only when the turn ends, and the steering message has to arrive
  // before that.
  const failing = ask('work')
  await expect.poll(() => has('one')).toBe(true)
  await invoke('session:send', { sessionId, text: 'quickly', delivery: 'steer' })
  write('go', '')
  await failing
  await invoke('session:retry', { sessionId })
  await expect.poll(() => has('three')).toBe(true)
  await expect.poll(async () => (await invoke('session:get', { sessionId }))?.state).toBe('idle')
  // Neither the word in between nor the new try has an entry of its own, so one undo covers all
  // three files.
  expect(await invoke('checkpoint:list', { sessionId })).toMatchObject([{ nextMessage: 'work' }])
  await invoke('rewind:apply', { sessionId, checkpointRunCount: 1 })
  expect(['one', 'two', 'three'].filter(has)).toEqual([])
})

test('what was before a change of folder is neither offered nor taken back', async () => {
  const { ask, git, invoke, project, read, server, sessionId, sessions, write } = await openWorld()
  write('a.txt', 'before\n')
  server.play({ one: [run('echo one > a.txt'), 'Done.'], two: [run('echo two > a.txt'), 'Done.'] })
  const other = createRepository(join(project, '../other'))
  // Changes the session's folder directly, between turns, without going through a channel of the
  // application.
  const move = (workspaceRoot: string) => sessions.changes.update(sessionId, () => ({ workspaceRoot }))
  await ask('one')
  move(other.folder)
  expect(await invoke('checkpoint:list', { sessionId })).toEqual([])
  await ask('two')
  expect(await invoke('checkpoint:list', { sessionId })).toMatchObject([{ runCount: 1, nextMessage: 'two' }])
  const undo = () => invoke('rewind:apply', { sessionId, checkpointRunCount: 0 })
  await expect(undo()).rejects.toThrow('another folder')
  // Coming back does not make the old run available again, since the session has worked elsewhere
  // in the meantime.
  move(project)
  await expect(undo()).rejects.toThrow('another folder')
  expect(read('a.txt').toString()).toBe('one\n')
  await invoke('session:delete', { sessionId })
  // The session leaves refs in both repositories, and deleting it has to clear the one it has
  // moved away from as well.
  expect([git('for-each-ref', 'refs/tarvo'), other.git('for-each-ref', 'refs/tarvo')]).toEqual(['', ''])
})
