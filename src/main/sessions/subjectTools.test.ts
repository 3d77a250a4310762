/*
 * Runs whole sessions against a scripted model server and judges the tools that subjects bring by
 * what the requests contain. Each test queues the model's replies with `server.play`, sends
 * messages, waits for the end of the turn and then reads `server.requests` by index, so one more
 * or one fewer reply shifts every later index. Restarts with the same or other modules show what a
 * session remembers of its loaded tools.
 */
import { type AgentTool, createTool, describeToolCall, type ToolDeclaration } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { z } from 'zod'
import { isTurnEnd, type OpenSessions } from './openSessions.fixture.ts'
import { prepareWorld } from './prepareWorld.fixture.ts'
import type { SessionModule } from './sessionModule.ts'

function makeTool(
  name: string,
  description: string,
  execute: AgentTool['execute'] = async () => 'Done.',
  declaration: ToolDeclaration = { owner: 'application', effects: ['read'], targets: () => [] },
): AgentTool {
  return createTool({
    name,
    description,
    inputSchema: z.object({ title: z.string().optional() }),
    declaration,
    execute,
  })
}

/** Counts what it has added for the session. */
function bringChecklists(): SessionModule {
  return {
    tools() {
      // The count lives as long as this list of tools. `SubjectTools` keeps the list for each
      // session, so the count outlasts a stopped engine but starts at 0 again after a restart.
      let count = 0
      const boards = Array.from({ length: 1200 }, (_, index) => makeTool(`board_${index}`, 'Draws on a board.'))
      const add = makeTool('checklist_add', 'Adds an item to a list of tasks.', async () => `${++count} items`)
      return { identity: 'trial', category: 'collaboration', tools: [...boards, add] }
    },
  }
}

const find = { call: 'tool_search', input: { query: 'add task' } }
const load = { call: 'tool_search', input: { name: 'checklist_add', load: true } }
const add = { call: 'checklist_add', input: {} }

test('among 1,200 tools an agent finds the one that it needs, uses it at once, and has it at the same place later', async () => {
  const { server, project, start, restart } = await prepareWorld()
  // Request 0 belongs to the bare session, 1 to 4 to the first message, 5 and 6 to the second, 7
  // and 8 to the third. The result of a call shows in the request after the one that it answered.
  const toolsOf = (index: number) => JSON.stringify(server.requests[index]?.body.tools)
  const bodyOf = (index: number) => JSON.stringify(server.requests[index]?.body)
  const bare = await start()
  server.play({ Hello: ['Nothing.'], first: [find, load, add, 'One.', add, 'Two.', add, 'Three.'] })
  await bare.sessions.delivery.send({ sessionId: bare.create(project).id, text: 'Hello' })
  await bare.event(isTurnEnd)

  const services = { modules: [bringChecklists()] }
  const run = await start(services)
  const { id: sessionId } = run.create(project, { mode: 'auto' })
  await run.sessions.delivery.send({ sessionId, text: 'first' })
  await run.event(isTurnEnd)
  // The 1,201 tools add nothing to a request until one is loaded: the list equals that of a
  // session without modules.
  expect(toolsOf(1)).toBe(toolsOf(0))
  // The result is JSON inside a JSON string, hence the escaped quotes. The comma keeps 12 or 1200
  // from passing as 1.
  expect(bodyOf(2)).toContain(String.raw`\"totalMatches\":1,`)
  expect(bodyOf(4)).toContain('1 items')
  const loaded = toolsOf(3)
  expect(loaded).toContain('checklist_add')

  await run.sessions.endings.stop(sessionId)
  await run.sessions.delivery.send({ sessionId, text: 'second' })
  await run.event(isTurnEnd, 2)
  expect(bodyOf(6)).toContain('2 items')

  const next = await restart(run, services)
  await next.sessions.delivery.send({ sessionId, text: 'third' })
  await next.event(isTurnEnd)
  expect(toolsOf(7)).toBe(loaded)
  // One match is the first message's result in the history, the other is new, because the restart
  // began a new count.
  expect(bodyOf(8).match(/1 items/g)).toHaveLength(2)
})

test('a tool that has gone stops one message, which says why', async () => {
  const { server, project, start, restart } = await prepareWorld()
  server.play([load, 'One.', 'Two.'])
  const run = await start({ modules: [bringChecklists()] })
  const { id: sessionId } = run.create(project)
  await run.sessions.delivery.send({ sessionId, text: 'first' })
  await run.event(isTurnEnd)

  // Without the module nobody owns `checklist_add` any more, so restoring it fails.
  const next = await restart(run)
  const second = { sessionId, text: 'second', clientMessageId: 'c2' }
  await expect(next.sessions.delivery.send(second)).rejects.toThrow('unavailable or changed: checklist_add.')
  // The refusal has already forgotten the lost tool, so the same message, even with the same
  // `clientMessageId`, now goes through.
  await next.sessions.delivery.send(second)
  await next.event(isTurnEnd)
  await expect(next.readTexts(sessionId)).resolves.toContain('Two.')
})

test('an agent keeps the tools of a server that is out of reach, and loses those of one that was taken away', async () => {
  const { server, project, start, restart } = await prepareWorld()
  const deploy = makeTool('deploy', 'Deploys.', undefined, { owner: 'mcp:cloud' })
  let listTools = async () => [deploy]
  let isAllowed = true
  const identity = 'mcp:cloud'
  // The inner arrow reads `listTools` at each call, so assigning it later changes what the server
  // answers.
  const modules: SessionModule[] = [
    { lateTools: () => (isAllowed ? [{ identity, category: 'integration', listTools: () => listTools() }] : []) },
  ]
  server.play([{ call: 'tool_search', input: { name: 'deploy', load: true } }, 'One.', 'Two.', 'Three.', 'Four.'])
  const run = await start({ modules })
  const { id: sessionId } = run.create(project)
  const has = (index: number) => JSON.stringify(server.requests[index]?.body.tools).includes('"deploy"')
  await run.sessions.delivery.send({ sessionId, text: 'first' })
  await run.event(isTurnEnd)
  expect(has(1)).toBe(true)

  // A failed listing counts as out of reach and not as gone: the message is sent without the tool,
  // which stays remembered for request 3.
  listTools = () => Promise.reject(new Error('Not found: uvx'))
  const offline = await restart(run, { modules })
  await offline.sessions.delivery.send({ sessionId, text: 'second' })
  await offline.event(isTurnEnd)
  expect(has(2)).toBe(false)

  listTools = async () => [deploy]
  const next = await restart(offline, { modules })
  await next.sessions.delivery.send({ sessionId, text: 'third' })
  await next.event(isTurnEnd)
  expect(has(3)).toBe(true)
  // Now the family itself is missing, so its identity is no longer an owner and the tool is taken
  // from the session without a restart.
  isAllowed = false
  await next.sessions.delivery.send({ sessionId, text: 'fourth' })
  await next.event(isTurnEnd, 2)
  expect(has(4)).toBe(false)
})

test('a tool that asks by itself shows one card, waits for as long as it takes, and changes nothing after a stop', async () => {
  const { server, project, start } = await prepareWorld()
  const merge = { call: 'merge', input: { title: 'a' } }
  // Both calls come in one reply, so the second is still waiting for its approval when the session
  // stops.
  server.play([[merge, merge], 'One.'])
  let merges = 0
  const declaration: ToolDeclaration = { owner: 'application', effects: ['run'], asks: 'itself', waitsForPerson: true }
  const execute: AgentTool['execute'] = async (input, { sessionId, signal }) => {
    const facts = describeToolCall(declaration, input)
    // `run` is declared further down, which works because the tool is first called after `start`
    // has resolved.
    const { approved, reason } = await run.gate.approve({ sessionId, toolName: 'merge', input, facts, signal })
    if (!approved) throw new Error(reason)
    merges++
  }
  const tools = [makeTool('merge', 'Merges.', execute, declaration)]
  const run: OpenSessions = await start({
    modules: [{ tools: () => ({ identity: 'git', category: 'workspace', tools, isAlwaysLoaded: true }) }],
  })
  const { id: sessionId } = run.create(project, { mode: 'ask' })
  await run.sessions.delivery.send({ sessionId, text: 'first' })
  await run.approve()
  await run.event(({ kind }) => kind === 'approval-requested', 2)
  // With one card for each call, the second request belongs to the second merge, and the first has
  // run by then. Another card for the first call would leave the count at 0 here.
  expect(merges).toBe(1)
  await run.sessions.endings.stop(sessionId)
  // The stop has settled the open card, so a late approval is refused and the count stays at 1.
  await expect(run.approve(2)).rejects.toThrow('already-resolved')
  expect(merges).toBe(1)
})
