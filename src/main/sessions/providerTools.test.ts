/*
 * Offers one session's tools in both forms that ProviderTools makes, and calls them as an outside
 * program would. Bridge calls go through the engine and wait until the test approves or denies
 * them, while the MCP form runs a tool directly. The first turn is played beforehand, because the
 * bridge needs a live session.
 */
import { type AgentTool, createTool, formatError } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { z } from 'zod'
import { isTurnEnd } from './openSessions.fixture.ts'
import { prepareWorld } from './prepareWorld.fixture.ts'

function makeTool(name: string, answer: unknown): AgentTool {
  return createTool({
    name,
    description: 'Shows the board.',
    inputSchema: z.object({ title: z.string() }),
    declaration: { owner: 'application', effects: ['write'], targets: () => [] },
    // Without an answer of its own, the tool returns the session it ran in, so the test can tell
    // that the right one was passed.
    execute: async (_, { sessionId }) => answer ?? { sessionId },
  })
}

test('a program with an agent of its own finds and calls the tools of a session, and the person is asked', async () => {
  const { server, project, start } = await prepareWorld()
  server.play(['One.'])
  const picture = { type: 'image', data: 'iVBORw0KGgo=', mediaType: 'image/png' }
  // One tool for each way an answer becomes text: an object turns into JSON, a picture beside text
  // leaves the text, and a picture alone fails.
  const tools = [
    makeTool('board_read', undefined),
    makeTool('board_show', [picture, { type: 'text', text: 'In /tmp/board.png' }]),
    makeTool('board_draw', [picture]),
  ]
  const { sessions, create, event, approve, gate } = await start({
    modules: [{ tools: () => ({ identity: 'boards', category: 'workspace', tools }) }],
  })
  const { id: sessionId } = create(project)
  await sessions.delivery.send({ sessionId, text: 'Hello' })
  await event(isTurnEnd)

  const bridge = await sessions.providerTools.bridgeableSessionTools(sessionId)
  const names = tools.map(({ name }) => name)
  const mcp = sessions.providerTools.mcpSessionTools(sessionId)
  expect(Object.keys(mcp)).toEqual(expect.arrayContaining(names))
  expect(Object.keys(bridge)).toStrictEqual([...Object.keys(mcp), 'internal_tool_search', 'internal_tool_call'])
  expect(bridge.board_read?.inputSchema).toMatchObject({ type: 'object', required: ['title'] })
  expect(bridge.internal_tool_call?.inputSchema).not.toHaveProperty('$schema')
  const found = await bridge.internal_tool_search?.execute({ name: 'board_read', load: true })
  expect(JSON.parse(found ?? '')).toMatchObject({
    executionTool: 'internal_tool_call',
    tools: [{ name: 'board_read', inputSchema: { required: ['title'] } }],
  })

  // Not awaited yet: the call settles only after the approval below, so waiting for it here would
  // hang the test.
  const read = bridge.internal_tool_call?.execute({ name: 'board_read', input: { title: 'a' } })
  await approve()
  await expect(read).resolves.toBe(JSON.stringify({ sessionId }))
  // The handler is attached at once, so that the denial becomes text and not an unhandled
  // rejection while the test awaits other things.
  const refusal = bridge.board_read?.execute({ title: 'a' }).catch(formatError)
  await event(({ kind }) => kind === 'approval-requested', 2)
  const [request] = gate.requests.list(sessionId)
  if (request?.kind !== 'approval-requested') throw new Error('Nobody is asked.')
  await gate.approvals.resolve({ sessionId, approvalId: request.payload.approvalId, decision: 'deny' })
  await expect(refusal).resolves.toContain('denied by user')

  // This form keeps the Zod schema itself, which refuses an input without a title.
  expect(mcp.board_show?.inputSchema.safeParse({}).success).toBe(false)
  await expect(mcp.board_show?.execute({ title: 'a' })).resolves.toBe('In /tmp/board.png')
  await expect(mcp.board_draw?.execute({ title: 'a' })).rejects.toThrow('only non-text content')
})
