/*
 * Tests boards as the whole application handles them: through invoked channels, with files on
 * disk, conversations and an account service that the test answers for. openBoard starts such a
 * world with one project and one board, and the tests go on from there. Many of them restart the
 * world, some after changing its files, to see what is restored or cleaned up from disk.
 * Throughout, a board and its conversation share one id, so flowboardId also serves as sessionId.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import { createEmptyDiagram, createNode } from '../../shared/flowboards/diagram.ts'
import type { AskAccountsService } from '../account/index.ts'
import { FlowboardStore } from './flowboardStore.ts'

/**
 * A fixed id makes the diagram the same in each run, so a saved board can be compared with it
 * whole.
 */
const drawn = createNode(createEmptyDiagram(), { id: 'a', position: { x: 0, y: 0 } }).diagram

const projectId = 'shop'

/** Opens the boards with a project, and a board in it. */
async function openBoard() {
  const project = {
    id: projectId,
    organizationId: 'team',
    title: 'Shop',
    phase: 'idea',
    flags: [],
    version: 1,
    analysisClosedAt: null,
    analysisClosedBy: null,
    createdAt: '',
    updatedAt: '',
    document: { idea: { text: '', writtenAt: '' }, analysis: {} },
    repoPath: '',
  }
  /** What the account service answers in place of the project. */
  const refusal = { status: null as number | null, code: null, isActive: false }
  // Reads refusal and project anew at each request, so a test can turn the service against the
  // user halfway through.
  const ask: AskAccountsService = async () =>
    refusal.isActive
      ? { ok: false, status: refusal.status, code: refusal.code }
      : { ok: true, data: { project, plans: [] }, token: null }
  const world = await openAgentWorld({}, { account: { id: 'ana', ask } })
  const { invoke } = world
  // The folder exists only once the world is open. The account service hands out this same object,
  // so the path set here is in its later answers.
  project.repoPath = world.project
  const board = await invoke('project:flowboardCreate', {
    projectId,
    environmentId: 'local',
    title: 'Basket',
    request: 'Draw how the basket works',
  })
  // Stops at once with the reason, and lets the lines below use board.flowboard without further
  // checks.
  if (!board.ok) throw new Error(board.error)
  const folder = join(world.dataDir, 'flowboards', projectId)
  return { ...world, refusal, flowboardId: board.flowboard.id, folder }
}

test('a board is created with a conversation that begins with the request, and both have one title', async () => {
  const { invoke, flowboardId, readTexts, restart } = await openBoard()
  expect(await readTexts(flowboardId)).toEqual(['Draw how the basket works'])
  expect(await invoke('session:get', { sessionId: flowboardId })).toMatchObject({
    role: 'flowboard',
    title: 'Basket',
    projectId,
  })

  // If the list fails, it returns the failed answer itself, so that the comparison prints the
  // error and not just a missing title.
  const readTitle = async () => {
    const list = await invoke('project:flowboardList', { projectId })
    return list.ok ? list.flowboards.map(({ title }) => title) : list
  }
  await invoke('project:flowboardRename', { projectId, flowboardId, title: 'Cart' })
  expect(await invoke('session:get', { sessionId: flowboardId })).toMatchObject({ title: 'Cart' })
  // The other direction: here the board has to follow its conversation. Its title is polled, as it
  // may change only after the rename has returned.
  await invoke('session:rename', { sessionId: flowboardId, title: 'Till' })
  await expect.poll(readTitle).toEqual(['Till'])
  // After a restart the title has to come from disk, so this shows that it was saved and not only
  // held in memory.
  await restart()
  expect(await readTitle()).toEqual(['Till'])
})

test('the conversation of a board cannot leave it', async () => {
  const { invoke, flowboardId: sessionId } = await openBoard()
  // The four calls start together, and none of them may succeed. Each would part the conversation
  // from its board by project, by role or by archiving.
  const ways = [
    invoke('session:detachFromProject', { sessionId }),
    invoke('session:attachToProject', { sessionId, projectId }),
    invoke('session:setRole', { sessionId, role: 'chat' }),
    invoke('session:archive', { sessionId, archived: true }),
  ]
  const refusal = { status: 'rejected', reason: { message: expect.stringMatching(/A Flowboard session cannot/) } }
  // allSettled waits for all the rejections; awaiting the calls one by one would end the test at
  // the first.
  expect(await Promise.allSettled(ways)).toMatchObject(ways.map(() => refusal))
})

test('a save to an older revision or to a deleted board changes nothing, and says why', async () => {
  const { invoke, flowboardId, events, folder } = await openBoard()
  // baseRevision is the revision that the sender has drawn on. It must equal the current one for
  // the save to go through.
  const save = (baseRevision: number) =>
    invoke('project:flowboardSave', { projectId, flowboardId, clientMutationId: 'mine', baseRevision, diagram: drawn })
  expect(await save(0)).toMatchObject({ ok: true, flowboard: { revision: 1, diagram: drawn } })
  // The board is at revision 1 by now, so a second save based on 0 would overwrite the first and
  // is refused.
  expect(await save(0)).toEqual({ ok: false, error: 'conflict' })
  // Two saves were tried, but only one change of the diagram was announced: a refused save sends
  // no event. The clientMutationId comes back in the event, by which a sender can tell its own
  // change.
  const changes = events.flatMap(({ kind, payload }) => (kind === 'flowboard-updated' ? [payload] : []))
  expect(changes).toEqual([
    { projectId, flowboardId, change: 'created' },
    { projectId, flowboardId, change: 'diagram', clientMutationId: 'mine' },
  ])

  await invoke('session:delete', { sessionId: flowboardId })
  // Revision 1 would have been the right base, so the refusal comes from the deletion and not from
  // a conflict.
  expect(await save(1)).toEqual({ ok: false, error: 'not_found' })
  expect(await invoke('project:flowboardList', { projectId })).toEqual({ ok: true, flowboards: [], damaged: [] })
  // The board was deleted by way of its conversation, and its file has to be gone as well.
  expect(readdirSync(folder)).toEqual([])
})

test('a damaged board goes with its conversation, and a deleted project with all of its boards', async () => {
  const { invoke, flowboardId, folder } = await openBoard()
  writeFileSync(join(folder, `${flowboardId}.json`), 'no JSON')
  // A file that cannot be parsed is reported as damaged. It neither breaks the list nor drops out
  // of it.
  expect(await invoke('project:flowboardList', { projectId })).toMatchObject({ damaged: [{ id: flowboardId }] })
  expect(await invoke('project:flowboardDelete', { projectId, flowboardId })).toEqual({
    ok: true,
    flowboards: [],
    damaged: [],
  })
  expect(await invoke('session:get', { sessionId: flowboardId })).toBeNull()

  const request = { projectId, environmentId: 'local', title: 'Next', request: 'Go on' }
  expect(await invoke('project:flowboardCreate', request)).toMatchObject({ ok: true, flowboards: [{ title: 'Next' }] })
  expect(await invoke('project:delete', { projectId })).toMatchObject({ ok: true })
  // Deleting the project takes the folder with all of its boards, and the check below does the
  // same for the conversations.
  expect(existsSync(folder)).toBe(false)
  expect(await invoke('session:list')).toEqual([])
})

test('a board that cannot have a conversation is not there either', async () => {
  const { invoke, folder } = await openBoard()
  // Taken before the attempt, so that the comparison at the end finds any file that the failed
  // creation leaves behind.
  const before = readdirSync(folder)
  const request = { projectId, environmentId: 'nowhere', title: 'Next', request: 'Go on' }
  await expect(invoke('project:flowboardCreate', request)).rejects.toThrow('nowhere')
  expect(readdirSync(folder)).toEqual(before)
})

test('a board whose creation was cut short has its conversation after the next start', async () => {
  const { invoke, readTexts, restart, ...base } = await openBoard()
  await restart()
  // Written through a store of its own, past the application, with the summary still pending: the
  // state in which a creation stops when the board is saved but its conversation is not there yet.
  await new FlowboardStore(base).create(projectId, 'Cut short', { flowboardId: 'cut', pendingSummary: 'Draw the till' })
  // The cut board is listed next to the one from openBoard, and by then its conversation exists
  // with the pending summary as first message.
  expect(await invoke('project:flowboardList', { projectId })).toMatchObject({ flowboards: [{ id: 'cut' }, {}] })
  expect(await readTexts('cut')).toEqual(['Draw the till'])
})

test('a board keeps its conversation when the list of sessions is damaged', async () => {
  const { invoke, flowboardId: sessionId, restart, server, asked, dataDir } = await openBoard()
  server.play(['I draw.'])
  await invoke('session:send', { sessionId, text: 'Begin' })
  // Waits until the model has been asked, so that the conversation has really been used before its
  // list is damaged.
  await expect.poll(() => asked().length).toBe(1)
  // The text breaks off in the middle, as after a write that was cut short, so it is not valid
  // JSON.
  await restart(() => writeFileSync(join(dataDir, 'sessions.json'), '{"version":1,'))
  await invoke('project:flowboardList', { projectId })
  // Role and project are what tie the conversation to its board. Without them it would come back
  // as an ordinary chat.
  expect(await invoke('session:get', { sessionId })).toMatchObject({ role: 'flowboard', projectId })
})

test('a conversation that another version has left without its first message has it after the start', async () => {
  const { invoke, restart, dataDir, flowboardId, readTexts, sessions } = await openBoard()
  // Takes the first message away, so that the text found later can only have been written after
  // the restart.
  await sessions.engine.engine.replaceMessages(flowboardId, [])
  await restart(() => {
    const path = join(dataDir, 'sessions.json')
    const file = JSON.parse(readFileSync(path, 'utf8')) as { sessions: object[] }
    // flowboardSeeded is false and the summary is kept beside it: the mark of a conversation that
    // still waits for its first message.
    const metadata = { createdBy: 'flowboard', flowboardSeeded: false, flowboardRequestSummary: 'Draw it at last' }
    writeFileSync(
      path,
      JSON.stringify({ ...file, sessions: file.sessions.map((session) => ({ ...session, metadata })) }),
    )
  })
  await invoke('project:flowboardList', { projectId })
  expect(await readTexts(flowboardId)).toEqual(['Draw it at last'])
  // A second start must not add the message once more, so the list has to hold the one text still.
  await restart()
  expect(await readTexts(flowboardId)).toEqual(['Draw it at last'])
})

test('what an earlier version has begun to delete is gone after the start, and a mere intention is dropped', async () => {
  const { invoke, restart, dataDir, folder, flowboardId: gone } = await openBoard()
  const request = { projectId, environmentId: 'local', title: 'Kept', request: 'Go on' }
  const created = await invoke('project:flowboardCreate', request)
  const kept = created.ok ? created.flowboard.id : ''
  const journals = join(dataDir, 'flowboard-project-locks', 'flowboard-session-deletions', projectId)
  mkdirSync(journals, { recursive: true })
  await restart(() => {
    // Both boards get a deletion journal and a renamed file; only the phase differs. "committed"
    // has to be carried through, "intent" has to be taken back.
    for (const [id, phase] of Object.entries({ [gone]: 'committed', [kept]: 'intent' })) {
      const target = { sessionId: id, role: 'flowboard', projectId, projectPath: '/work', workspaceRoot: '/work' }
      const journal = { version: 1, projectId, flowboardId: id, phase, target }
      writeFileSync(join(journals, `${id}.json`), JSON.stringify(journal))
      renameSync(join(folder, `${id}.json`), join(folder, `${id}.json.deleting`))
    }
    const path = join(dataDir, 'sessions.json')
    const file = JSON.parse(readFileSync(path, 'utf8')) as { sessions: { id: string }[] }
    // The conversation of the first board is already missing from the list, so the clean-up has to
    // finish without an entry for it.
    writeFileSync(path, JSON.stringify({ ...file, sessions: file.sessions.filter(({ id }) => id !== gone) }))
  })
  // The journals are worked off after the start, not before restart returns for certain, hence the
  // polling. An empty folder means that both are settled.
  await expect.poll(() => readdirSync(journals)).toEqual([])
  expect(await invoke('project:flowboardList', { projectId })).toMatchObject({ flowboards: [{ id: kept }] })
  // The kept board has its usual file name back, and no file ending in ".deleting" is left.
  expect(readdirSync(folder)).toEqual([`${kept}.json`])
  expect(existsSync(join(dataDir, 'sessions', gone))).toBe(false)
})

test('the agent of a board knows what it is for, and draws on it', async () => {
  const { invoke, ask, server, asked, flowboardId } = await openBoard()
  await invoke('session:setMode', { sessionId: flowboardId, mode: 'yolo' })
  // The script for the message "go", turn by turn: the model first loads the tool by a search,
  // then calls it, and ends with a text.
  server.play({
    go: [
      [{ call: 'tool_search', input: { name: 'flowboard_create_node', load: true } }],
      [{ call: 'flowboard_create_node', input: { flowboardId, data: { label: 'Basket' } } }],
      'Done.',
    ],
  })
  await ask(flowboardId, 'go')
  const [first] = asked()
  // In the JSON text line breaks are escaped, so ".*" can reach from the board id to the request
  // even when they stand on different lines.
  expect(JSON.stringify(first?.body.messages)).toMatch(
    new RegExp(`belongs to flowboard ${flowboardId}.*Draw how the basket works`),
  )
  // Revision 1 shows that the box was written as exactly one change on top of the new board.
  expect(await invoke('project:flowboardGet', { projectId, flowboardId })).toMatchObject({
    flowboard: { revision: 1, diagram: { nodes: [{ data: { label: 'Basket' } }] } },
  })
})

test('a board that an agent creates works as that agent does, with the same model and rights', async () => {
  const { invoke, create, ask, server, project } = await openBoard()
  const sessionId = await create('yolo')
  await invoke('session:attachToProject', { sessionId, projectId })
  // Takes the project's folder off the list, so that the last check can tell that creating the
  // board has opened it again.
  await invoke('folder:remove', { path: project })
  const board = { title: 'Till', summary: 'Draw the till' }
  server.play({
    draw: [
      [{ call: 'tool_search', input: { name: 'flowboard_create', load: true } }],
      [{ call: 'flowboard_create', input: board }],
      'Done.',
    ],
  })
  await ask(sessionId, 'draw')
  // Read after the run, so the new board is compared with the settings that its creator has in
  // fact.
  const { mode, modelId, environmentId } = (await invoke('session:get', { sessionId }))!
  const created = (await invoke('session:list')).find(({ title }) => title === 'Till')
  expect(created).toMatchObject({ role: 'flowboard', projectId, mode, modelId, environmentId })
  expect(JSON.stringify(await invoke('folder:list'))).toContain(project)
})

test('without a network people work on the boards that they had, until the service has said no', async () => {
  const { invoke, restart, refusal } = await openBoard()
  const list = () => invoke('project:flowboardList', { projectId })
  refusal.isActive = true
  // Restarting empties what is held in memory, so the list that follows has to rest on what was
  // saved while the service still answered.
  await restart()
  expect(await list()).toMatchObject({ ok: true, flowboards: [{ title: 'Basket' }] })
  // The order matters. With no status the list still worked above; after one 403 it is refused,
  // and it stays refused when the service cannot be reached again.
  for (const status of [403, null]) {
    refusal.status = status
    await expect(list()).rejects.toThrow(
      status === null ? 'LOOM_PROJECT_ACCESS:offline' : 'LOOM_PROJECT_ACCESS:not_allowed',
    )
  }
})
