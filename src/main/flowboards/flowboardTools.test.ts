/*
 * Runs the flowboard tools on a real store opened over a test base, calling their execute
 * functions directly with a caller made up for the test. openTools builds the chain from the store
 * through FlowboardSessions and AgentBoards to the tools, and returns two ways in: calls as an
 * agent, and edits as the user that go straight to the store. The tests compare the answer an
 * agent gets with the diagram that the store then holds. What has been read and what can be undone
 * carries over from call to call, so the order of calls within a test matters.
 */
import { expect, test } from 'vitest'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { createNode, updateNode } from '../../shared/flowboards/diagram.ts'
import type { SessionManager, SessionRecord } from '../sessions/index.ts'
import { AgentBoards } from './agentBoards.ts'
import { FlowboardSessions } from './flowboardSessions.ts'
import { FlowboardStore } from './flowboardStore.ts'
import { createFlowboardTools } from './flowboardTools.ts'

type Session = Pick<SessionRecord, 'id' | 'role' | 'projectId'>

/** The tools of one session, and a board "b" in the project "p". */
async function openTools(session: Session = { id: 's', role: 'chat', projectId: 'p' }) {
  const base = openTestBase()
  const store = new FlowboardStore(base)
  await store.create('p', 'Board', { flowboardId: 'b' })
  // The second session belongs to project "q". It gives a session without a project something to
  // be offered in the message that asks it to choose.
  const others: Session[] = [{ id: 'other', role: 'chat', projectId: 'q' }]
  // requireRecord answers with the tested session whatever id it is asked for, so a caller such as
  // "helper" gets the same role and project.
  const records = { requireRecord: () => session, records: () => [session, ...others] }
  const sessions = { store: records } as unknown as SessionManager
  const boards = new FlowboardSessions({ ...base, store, sessions })
  const needs = {
    sessions,
    boards,
    requireAccess: async () => {},
    openFolder: async () => '/work',
    findProjectTitle: () => 'Shop',
  }
  const { tools } = createFlowboardTools(new AgentBoards(needs, session.id))
  const callAs = async (sessionId: string, name: string, input: object = {}) => {
    const tool = tools.find((candidate) => candidate.name === `flowboard_${name}`)!
    // Board "b" is filled in unless the input names another. The sessionId here says who is
    // calling, apart from the session for which AgentBoards was made.
    return tool.execute({ flowboardId: 'b', ...input }, { sessionId, agentId: 'a', iteration: 1 })
  }
  return {
    session,
    store,
    callAs,
    call: (name: string, input?: object) => callAs(session.id, name, input),
    read: async () => (await store.get('p', 'b'))!.diagram,
    // The source "user" is what sets these edits apart from those of the tools: the store then
    // treats the touched fields as the person's own.
    editAsUser: (edit: Parameters<typeof store.change<undefined>>[3]) =>
      store.change('p', 'b', { source: 'user' }, edit),
  }
}

test('an agent draws boxes and arrows, changes them and deletes them again', async () => {
  const { call, read } = await openTools()
  for (const label of ['A', 'B', 'C']) expect(await call('create_node', { data: { label } })).toContain(`"${label}"`)
  const { nodes } = await read()
  // None of the three calls gives a position, so each starts from 0, 0 and moves on to a free
  // place: x is 0, then 24, then 48.
  expect(nodes.map(({ position }) => position.x)).toEqual([0, 24, 48])
  const [a, b] = nodes.map(({ id }) => id)
  await call('connect', { source: a, target: b })
  const [edge] = (await read()).edges
  await call('update_connection', { edgeId: edge!.id, dashed: true, label: 'x' })
  await call('update_node', { nodeId: a, data: { fill: '#fff' } })
  expect(await read()).toMatchObject({
    nodes: [{ data: { label: 'A', fill: '#fff' } }, {}, {}],
    edges: [{ dashed: true }],
  })
  // An empty text removes the colour, while the label, which is left out, stays. The next check
  // compares the whole data, so a leftover fill would fail it.
  expect(await call('update_node', { nodeId: a, data: { fill: '' } })).toBe(`Nodo ${a} actualizado.`)
  expect((await read()).nodes[0]?.data).toEqual({ label: 'A', shape: 'rectangle' })
  // Deleting box A has to take the arrow from A to B with it, as an arrow cannot stay without one
  // of its ends.
  expect(await call('delete_nodes', { nodeIds: [a] })).toBe('1 nodo(s) borrado(s) (con sus conexiones).')
  expect(await read()).toMatchObject({ nodes: [{}, {}], edges: [] })
  await expect(call('update_node', { nodeId: a })).rejects.toThrow(`No hay ningún nodo con el id ${a}`)
  expect(await call('list')).toMatch(/^- b: "Board" \(updated .*Z\)$/)
})

test('what the user has done by hand stays, and the agent is told so', async () => {
  const { call, read, editAsUser } = await openTools()
  await call('create_node', { data: { label: 'A' } })
  const { id } = (await read()).nodes[0]!
  // Only the position is moved by hand, so only the position is pinned; the fill of the same box
  // stays open to the agent.
  await editAsUser((diagram) => ({
    diagram: updateNode(diagram, id, { position: { x: 500, y: 0 } }),
    result: undefined,
  }))
  // One call carries a refused and an accepted field. The position stays at x 500, the fill
  // becomes red, and the call succeeds in part instead of failing.
  expect(await call('update_node', { nodeId: id, position: { x: 1, y: 1 }, data: { fill: 'red' } })).toBe(
    `Nodo ${id} actualizado. The user pinned these by editing them, so your values were not applied: ${id}.position.`,
  )
  expect(await call('delete_nodes', { nodeIds: [id] })).toContain(`you cannot delete them: ${id}.`)
  expect((await read()).nodes).toMatchObject([{ position: { x: 500 }, data: { fill: 'red' } }])
})

test('an agent takes back its own changes, and none that others have built on', async () => {
  const { call, read, editAsUser } = await openTools()
  expect(await call('undo')).toContain('Nothing to undo')
  await call('create_node')
  // A failed call writes nothing and leaves no step behind, so the undo that follows takes back
  // the box and not this attempt.
  await expect(call('connect', { source: 'x', target: 'y' })).rejects.toThrow('id x')
  expect(await call('undo')).toBe('Deshecho: 0 nodo(s), 0 conexión(es).')
  expect(await call('undo')).toContain('Nothing to undo')
  expect(await call('redo')).toBe('Rehecho: 1 nodo(s), 0 conexión(es).')
  // An edit that returns the same diagram still counts as a revision. Creating the box gave 1, the
  // undo 2, the redo 3 and this edit 4, which are the numbers in the refusal below.
  await editAsUser((diagram) => ({ diagram, result: undefined }))
  await expect(call('undo')).rejects.toThrow('Flowboard b changed from revision 3 to 4.')
  expect((await read()).nodes).toHaveLength(1)
})

test('an agent that replaces a large board deletes nothing that it has not read', async () => {
  const { call, read, store } = await openTools()
  // Draws past the tools, directly in the store, so that no agent counts as having read these
  // boxes.
  const draw = (count: number) =>
    store.change('p', 'b', { source: 'agent' }, (diagram) => {
      let drawn = diagram
      for (let index = 0; index < count; index++) drawn = createNode(drawn, { position: { x: index, y: 0 } }).diagram
      return { diagram: drawn, result: undefined }
    })
  await draw(600)
  await expect(call('replace_diagram', { nodes: [], edges: [] })).rejects.toThrow('Read the flowboard')
  const nodes: unknown[] = []
  // The number of parts is known only from the first answer; the 2 is a start value that the
  // answer overwrites.
  for (let part = 1, parts = 2; part <= parts; part++) {
    const text = String(await call('read', { part }))
    expect(text.length).toBeLessThan(100_000)
    const answer = JSON.parse(text) as { parts: number; nodes: unknown[] }
    parts = answer.parts
    nodes.push(...answer.nodes)
    // A box drawn between two parts must not slip into the later ones. The parts together still
    // hold 600 boxes, not 601.
    if (part === 1) await draw(1)
  }
  expect(nodes).toHaveLength(600)
  const edges = [{ id: 'e', source: 'nowhere', target: 'nowhere' }]
  await expect(call('replace_diagram', { nodes, edges })).rejects.toThrow('no box with the id "nowhere"')
  // 599 of the 600 boxes that were read are sent back, so one is deleted. The box drawn during the
  // reading was not among them and stays, which makes 600 again.
  await call('replace_diagram', { nodes: nodes.slice(1), edges: [] })
  expect((await read()).nodes).toHaveLength(600)
  // With nothing sent, all boxes that were read go, and the one unread box is left.
  await call('replace_diagram', { nodes: [], edges: [] })
  expect((await read()).nodes).toHaveLength(1)
})

test('an agent deletes nothing that only another agent of the conversation knows', async () => {
  const { call, callAs, read } = await openTools()
  await call('read')
  await callAs('helper', 'create_node', { data: { label: 'New' } })
  // Drawing and undoing a box of its own must not make the agent count as knowing the helper's
  // box, so the replacement below leaves "New" in place.
  await call('create_node')
  await call('undo')
  await call('replace_diagram', { nodes: [], edges: [] })
  expect(await read()).toMatchObject({ nodes: [{ data: { label: 'New' } }] })

  await callAs('helper', 'read')
  // Once the helper has read the board, the earlier reading by the first agent no longer entitles
  // it to replace the diagram. The helper may, and its replacement does delete "New".
  await expect(call('replace_diagram', { nodes: [], edges: [] })).rejects.toThrow('Read the flowboard')
  await callAs('helper', 'replace_diagram', { nodes: [], edges: [] })
  expect(await read()).toMatchObject({ nodes: [] })
})

test.each<[string, Session, string, object, string]>([
  [
    'of a project',
    { id: 's', role: 'chat', projectId: 'p' },
    'list',
    { projectId: 'q' },
    'cannot operate on project "q"',
  ],
  ['without a project', { id: 's', role: 'chat' }, 'list', {}, 'Available projects:\n- q: "Shop"'],
  ['without that project', { id: 's', role: 'chat' }, 'list', { projectId: 'x' }, 'Project "x" is not available'],
  ['of another board', { id: 'o', role: 'flowboard', projectId: 'p' }, 'read', {}, 'owns flowboard "o"'],
  [
    'of a board',
    { id: 'b', role: 'flowboard', projectId: 'p' },
    'create',
    { title: 'x', summary: 'x' },
    'cannot create',
  ],
])('an agent %s stays with what is its own', async (_, session, tool, input, message) => {
  // The session decides the outcome in these rows: the board of a session with the role
  // "flowboard" is the one whose id equals its own.
  const { call } = await openTools(session)
  await expect(call(tool, input)).rejects.toThrow(message)
})

test('icons come in pages, with the number of all', async () => {
  const { call } = await openTools()
  // Offset 1 skips the first match and limit 2 ends the page after the third, so exactly two icons
  // come back.
  const found = await call('search_icons', { query: 'arrow', offset: 1, limit: 2 })
  expect(found).toMatchObject({ offset: 1, icons: [{ name: 'arrow down' }, { name: 'arrow left' }] })
})
