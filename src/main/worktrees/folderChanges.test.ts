/*
 * Checks where a session goes on working when its folder is deleted, goes missing with its
 * storage, or is changed on request, and when such a change or the removal of a copy is refused. A
 * scripted model server answers messages by having the agent run `pwd`, whose output returns to
 * the server with the next request. Tests can therefore read the folder in which a command really
 * ran, besides the one that the session's record names. World, repository and script are made anew
 * before each test, and a test that needs other answers plays its own script first.
 */
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { worktreesRoot } from '@loomdesk/ipc/areas/worktree'
import { beforeEach, expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import { openWorktrees } from './index.ts'
import { createRepository } from '../../../test/support/repository.ts'

let world: Awaited<ReturnType<typeof openAgentWorld>>
let worktrees: ReturnType<typeof openWorktrees>

// `openMore` keeps hold of the worktrees that the world itself uses, so that tests can call them
// directly and still see the effects through `world.invoke`. The script for "where" is the
// default: one `pwd`, then a closing text.
beforeEach(async () => {
  world = await openAgentWorld({}, { openMore: (needs) => ({ worktrees: (worktrees = openWorktrees(needs)) }) })
  await world.invoke('session:list')
  createRepository(world.project)
  world.server.play({ where: [{ call: 'run_commands', input: { commands: ['pwd'] } }, 'There.'] })
})

/**
 * Tests with several copies pass a branch for each further one, since git does not check out the
 * same branch in two worktrees.
 */
const createInCopy = (worktreeBranch = 'loom/work-1') =>
  worktrees.copies.createSession({
    projectPath: world.project,
    kind: 'session',
    environmentId: 'local',
    mode: 'yolo',
    worktreeBranch,
  })
const get = (sessionId: string) => world.invoke('session:get', { sessionId })
/** The folder in which the agent's last command ran, and all that it was asked. */
const readLastRequest = () => {
  // The model is asked again after a command has run, so the output of `pwd` is the first result
  // in the last turn of the newest request. Requests without tools are passed over.
  const request = world.server.requests.findLast(({ body }) => body.tools)
  return { folder: request?.turns.at(-1)?.results[0]?.text, text: JSON.stringify(request?.body) }
}

test('A session whose copy was deleted goes on in its project, and its agent hears of it once', async () => {
  const { id, worktreePath = '' } = await createInCopy()
  await world.ask(id, 'where')
  expect(readLastRequest().folder).toContain(worktreePath)

  rmSync(worktreePath, { recursive: true })
  await world.ask(id, 'where')
  const { folder, text } = readLastRequest()
  expect(folder).toContain(world.project)
  expect(text).toContain(`Until now you worked in ${worktreePath}`)
  expect(await get(id)).toMatchObject({ workspaceRoot: world.project, worktreePath: undefined, branch: undefined })
  await world.ask(id, 'where')
  // Two pieces mean that the phrase occurs once: the earlier note is still part of the
  // conversation, and this third message has not added another. A note that was not cleared after
  // its delivery would give three.
  expect(readLastRequest().text.split('Until now you worked in')).toHaveLength(2)
})

test('A turn that has failed is tried again in the project when its copy was deleted', async () => {
  const { id: sessionId, worktreePath = '' } = await createInCopy()
  // The first answer fails, so the turn breaks off before any command has run. The copy is deleted
  // between the failure and the retry, which then has to find the project by itself.
  world.server.play({ where: [{ fail: 402 }, { call: 'run_commands', input: { commands: ['pwd'] } }, 'There.'] })
  await world.ask(sessionId, 'where')
  rmSync(worktreePath, { recursive: true })
  await world.invoke('session:retry', { sessionId })
  await expect.poll(() => world.readTexts(sessionId)).toContain('There.')
  expect(readLastRequest().folder).toContain(world.project)
})

test('A copy stays as long as an agent is at work in it', async () => {
  const { id: sessionId, worktreePath: path = '' } = await createInCopy()
  // An answer that never comes keeps the turn running, so the removal is tried while the agent is
  // certainly at work.
  world.server.play([{ wait: Infinity }])
  await world.invoke('session:send', { sessionId, text: 'wait' })
  const remove = () => world.invoke('worktree:remove', { path, projectPath: world.project })
  await expect(remove()).rejects.toThrow('is at work in')
  await world.invoke('session:stop', { sessionId })
  // Stopping need not be finished when the call returns. Removing the copy before the state has
  // changed could still be refused.
  await expect.poll(async () => (await get(sessionId))?.state).not.toBe('running')
  await remove()
  expect(existsSync(path)).toBe(false)
})

test('The copy of an agent stays as long as that works in the background', async () => {
  const sessionId = await world.create()
  const input = { task: 'wait', isolatedWorktree: true, background: true }
  world.server.play({ go: [{ call: 'spawn_agent', input }, 'Begun.'], wait: [{ wait: Infinity }], '*': ['Heard.'] })
  await world.ask(sessionId, 'go')
  // The project's own checkout is in the list too, so two entries mean that the agent's copy
  // exists. It is the second one.
  await expect.poll(() => worktrees.manager.listWorktrees(world.project)).toHaveLength(2)
  const path = (await worktrees.manager.listWorktrees(world.project))[1]?.path ?? ''
  await expect(world.invoke('worktree:remove', { path, projectPath: world.project })).rejects.toThrow('is at work in')
  const purge = () => world.invoke('project:purgePreview', { projectId: world.project })
  // The preview must not offer the copy for deletion either while its agent works.
  expect((await purge()).items).toEqual([])
  await world.invoke('session:stop', { sessionId })
  await expect.poll(async () => (await get(sessionId))?.agentsAtWork).toBeFalsy()
})

test.each(['a drive', 'the data directory'])(
  'A copy that is missing with all others in %s was not deleted',
  async (place) => {
    const storage = place === 'a drive' ? join(world.root, 'drive') : join(world.dataDir, 'worktrees')
    if (place === 'a drive') {
      mkdirSync(storage)
      await world.config.set(worktreesRoot, storage)
    }
    const { id, worktreePath = '' } = await createInCopy()
    const moved = await createInCopy('loom/work-2')
    renameSync(storage, `${storage}-elsewhere`)
    // Its mount point stays.
    if (place === 'a drive') mkdirSync(storage)
    const send = () => world.invoke('session:send', { sessionId: id, text: 'where' })
    await expect(send()).rejects.toThrow('is not there')
    // Another copy puts the storage to use again, so its absence no longer explains why the first
    // copy is gone. The session must still be refused, which rests on the `MISSING_COPY` mark in
    // its metadata. Without that, it would count as deleted, and the agent would go on in the
    // person's own files.
    await createInCopy('loom/work-3')
    await expect(send()).rejects.toThrow('is not there')
    // Starting must not send the session back to its project either: both paths still name the
    // missing copy.
    await worktrees.start()
    expect(await get(id)).toMatchObject({ worktreePath, workspaceRoot: worktreePath })

    // The person can still choose another folder.
    const choice = { sessionId: moved.id, path: world.project }
    expect(await world.invoke('session:changeWorkspace', choice)).toMatchObject({ workspaceRoot: world.project })

    // Back in its place, it can be deleted like any other.
    renameSync(storage, `${storage}-new`)
    // The storage made for the third copy had to be moved aside first, as it stood where the
    // original belongs.
    renameSync(`${storage}-elsewhere`, storage)
    // This message has to come before the deletion below. It finds the copy in its place and
    // clears the `MISSING_COPY` mark; with the mark still set, the deleted copy would be taken for
    // a missing one and the session refused.
    await world.ask(id, 'where')
    expect(readLastRequest().folder).toContain(worktreePath)
    rmSync(worktreePath, { recursive: true })
    await world.ask(id, 'where')
    expect(readLastRequest().folder).toContain(world.project)
  },
)

test('A session goes on in its project when the last copy in a folder of the person was removed', async () => {
  const root = join(world.root, 'copies')
  mkdirSync(root)
  await world.config.set(worktreesRoot, root)
  const { id, worktreePath: path = '' } = await createInCopy()
  await world.invoke('worktree:remove', { path, projectPath: world.project })
  // The root held no other copy, so after the removal it resembles a drive that is away. The
  // session must count as one whose copy was deleted, also once the root is in use again.
  await createInCopy('loom/work-2')
  expect(await get(id)).toMatchObject({ workspaceRoot: world.project })
})

test('A session changes only into a repository with commits, and not out of its own copy', async () => {
  const inCopy = await createInCopy()
  const sessionId = await world.create()
  const other = createRepository(join(world.root, 'other')).folder
  const empty = createRepository(join(world.root, 'empty'), {}).folder
  const change = (path: string, id = sessionId) => world.invoke('session:changeWorkspace', { sessionId: id, path })
  // The reasons follow the order of the checks: absolute path, existing directory, then a commit
  // to stand on. A file is answered like a missing folder because only directories pass, and the
  // last entry is a folder that exists without being a repository.
  for (const [path, reason] of [
    ['other', 'must be an absolute path: other'],
    [join(other, 'missing'), 'does not exist'],
    [join(other, 'a.txt'), 'does not exist'],
    [empty, 'not a git repository with commits'],
    [dirname(other), 'not a git repository with commits'],
  ] as const) {
    await expect(change(path)).rejects.toThrow(reason)
  }
  // The target is valid here, so the refusal comes from the session's own copy, which must still
  // exist afterwards.
  await expect(change(other, inCopy.id)).rejects.toThrow('with its own worktree cannot change folder')
  expect(existsSync(inCopy.worktreePath ?? '')).toBe(true)
  // Only the working folder changes; the session still belongs to its first project.
  expect(await change(other)).toMatchObject({ workspaceRoot: other, projectPath: world.project })
  await world.ask(sessionId, 'where')
  expect(readLastRequest().folder).toContain(other)
})

test('A session follows its folder to another place, also without a repository', async () => {
  const [before, after] = ['notes', 'moved notes'].map((name) => join(world.root, name)) as [string, string]
  mkdirSync(before)
  const sessionId = await world.create('yolo', before)
  // The old folder has to be gone before the change. As long as it exists, the new one must be a
  // repository with commits, and this one would be refused.
  renameSync(before, after)
  expect(await world.invoke('session:changeWorkspace', { sessionId, path: after })).toMatchObject({
    workspaceRoot: after,
  })
})

/**
 * Both tests below play this first, so that the agent has the tool for changing folders before it
 * calls it.
 */
const load = { call: 'tool_search', input: { name: 'change_session_folder', load: true } }

test('An agent that asks for another folder has it from its next turn on, whoever begins that', async () => {
  const other = createRepository(join(world.root, 'other')).folder
  const log = join(world.root, 'log')
  const note = { call: 'run_commands', input: { commands: [`pwd >> '${log}'`] } }
  // Holds the first turn open until the test writes `go`. Meanwhile a message and a plan task are
  // lined up behind it. The path is relative, so the file is found in the project, where this turn
  // still runs.
  const wait = { call: 'run_commands', input: { commands: ['until [ -e go ]; do sleep 0.02; done'] } }
  const finish = { call: 'plan_update', input: { operations: [{ op: 'update', id: 'a', status: 'done' }] } }
  world.server.play({
    move: [load, { call: 'change_session_folder', input: { path: other } }, wait, note, 'Moved.'],
    where: [note, 'There.'],
    '- a (pending): [ready] A': [note, finish, 'Done.'],
  })
  const sessionId = await world.create()
  await world.invoke('session:send', { sessionId, text: 'move' })
  const ops = [{ op: 'add' as const, id: 'a', title: 'A', type: 'task' as const, status: 'pending' as const }]
  await world.invoke('session:planUserEdit', { sessionId, ops })
  await world.invoke('session:planSetAuto', { sessionId, mode: 'auto' })
  await expect.poll(() => readLastRequest().text).toContain('Accepted.')
  await world.invoke('session:send', { sessionId, text: 'where' })
  writeFileSync(join(world.project, 'go'), '')
  await expect.poll(() => world.readTexts(sessionId)).toContain('Done.')
  // The first line comes from the turn that asked for the change: it ran its command after asking,
  // yet still in the project. The other two come from the waiting message and the plan task, in
  // whichever order they began, and both already ran in the new folder.
  expect(readFileSync(log, 'utf8').trimEnd().split('\n')).toEqual([world.project, other, other])
})

test('A session stays in its folder while agents work there in the background, and its agent hears of it', async () => {
  const path = createRepository(join(world.root, 'other')).folder
  const change = { call: 'change_session_folder', input: { path } }
  const spawn = { call: 'spawn_agent', input: { task: 'wait', background: true } }
  // The first change is accepted, because no agent works in the background yet, and waits for the
  // end of the turn. The second comes after the spawn and is refused at once. When the turn ends,
  // the accepted one is dropped as well, and its path is kept for the note to the agent.
  world.server.play({ move: [load, change, spawn, change, 'Begun.'], wait: [{ wait: Infinity }], hello: ['Hello.'] })
  const sessionId = await world.create()
  await world.ask(sessionId, 'move')
  const refusal = 'Agents of this session work in the background.'
  expect(await get(sessionId)).toMatchObject({ workspaceRoot: world.project, agentsAtWork: true })
  await expect(world.invoke('session:changeWorkspace', { sessionId, path })).rejects.toThrow(refusal)
  await world.ask(sessionId, 'hello')
  const { text } = readLastRequest()
  // The refusal is the answer to the second change, while the other sentence is the note that
  // comes with this new message. Comparing both at once shows which of them is absent when the
  // test fails.
  expect([text.includes(refusal), text.includes(`You still work in ${world.project}`)]).toEqual([true, true])
  expect(text).not.toContain('i18n:')
  // Ends the background agent, whose answer would otherwise never come.
  await world.invoke('session:stop', { sessionId })
  await expect.poll(async () => (await get(sessionId))?.agentsAtWork).toBeFalsy()
})
