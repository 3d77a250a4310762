/*
 * Creates side questions as child sessions of a chat, then starts, answers or refuses them, and
 * looks at what reaches the model, the session store and the mailbox. The core runs the sessions,
 * while a separate session service on the same data folder backs the store through which forks are
 * made and completed. A parent has to be started before a fork can name it. What is fixed at the
 * fork is checked against what a later start asks for.
 */
import { join } from 'node:path'
import { TarvoCore } from '@loomdesk/engine-core'
import { CoreSessionService } from '@loomdesk/engine-core/sessions'
import {
  completeSideQuestionFork,
  createSideQuestionFork,
  createSideQuestionMailboxPublisher,
  createSideQuestionStore,
} from '@loomdesk/engine-core/side-questions'
import type { SessionToolFamily } from '@loomdesk/engine-core/tool-index'
import { createTool } from '@loomdesk/engine-shared'
import { expect, onTestFinished, test } from 'vitest'
import { useFolder } from '../support/folder.ts'
import { startModelServer } from '../support/modelServer/index.ts'

const tool = createTool({ name: 'deploy', description: 'Deploys.', inputSchema: {}, execute: async () => '' })
const toolFamilies: SessionToolFamily[] = [
  { identity: 'mine', category: 'automation', isAlwaysLoaded: true, tools: [tool] },
]
const context = { items: [{ messageId: 'm1', role: 'user', text: 'Count the files' }] }
const asked = { question: 'What is a file?', anchorMessageId: 'm1', context, remote: { deviceId: 'laptop' } }

/**
 * The core and the service get the same data folder, so a session that one has written can be
 * found by the other. Both are disposed of before the server closes.
 */
async function openWorld() {
  const cwd = useFolder()
  const dataDir = join(cwd, 'data')
  const server = await startModelServer()
  const connection = { providerId: 'openai-compatible', apiKey: 'sk-pretend', baseUrl: server.url, modelId: 'large' }
  const service = new CoreSessionService({ databaseDir: dataDir, sessionsDir: join(dataDir, 'sessions') })
  const core = await TarvoCore.create({ dataDir })
  onTestFinished(async () => {
    await core.dispose()
    await service.dispose()
    await server.close()
  })
  return {
    core,
    cwd,
    server,
    service,
    store: createSideQuestionStore(service),
    // Each session offers the deploy tool, and none sets enableTools here, so a test that cares
    // about it has to add it.
    configure: (sessionId: string) => ({ ...connection, sessionId, cwd, toolFamilies }),
  }
}

// The names in left stand in the order in which the request lists them, because the test filters
// that list without sorting it.
test.each([
  { name: 'beside a session without tools', enableTools: false, mode: 'shared', left: '' },
  { name: 'that only reads', enableTools: true, mode: 'read-only', left: 'read_files tool_search' },
  {
    name: 'in the folder of its parent',
    enableTools: true,
    mode: 'shared',
    left: 'read_files run_commands tool_search deploy spawn_agent',
  },
  {
    name: 'that starts no agents',
    enableTools: true,
    allowSpawn: false,
    mode: 'shared',
    left: 'read_files run_commands tool_search deploy',
  },
])('a side question $name has no more tools than that, whatever its start asks for', async (given) => {
  const { allowSpawn = true } = given
  const { core, cwd, server, store, configure } = await openWorld()
  // The first reply goes to the parent's turn and the second to that of the side question.
  server.play(['There are 12.', 'Something with a name.'])
  await core.start({ config: { ...configure('chat'), enableTools: given.enableTools }, prompt: 'Count the files' })
  const { childSessionId } = await createSideQuestionFork(store, {
    ...asked,
    parentSessionId: 'chat',
    workspace: { mode: given.mode },
    permissions: { allowTools: true, allowSpawn },
  })
  // This start asks for the root folder and says nothing about limits on tools. The stored fork
  // must win: the record checked at the end still has the parent's folder.
  await core.start({ config: { ...configure(childSessionId), cwd: '/' }, prompt: asked.question })

  const { tools = [] } = (server.requests.at(-1)?.body ?? {}) as { tools?: { function: { name: string } }[] }
  const names = tools.map((offered) => offered.function.name)
  // Only these five names are compared, so other built-in tools may come or go without breaking
  // the table.
  const telling = ['deploy', 'read_files', 'run_commands', 'spawn_agent', 'tool_search']
  expect(names.filter((name) => telling.includes(name)).join(' ')).toBe(given.left)
  // Catches what the filter would hide: where tools are off, not even a tool outside the five
  // names may be offered.
  expect(names.length > 0).toBe(given.enableTools)
  // The side question's own prompt lacks these words, so they can only have come from the context
  // handed over with the fork.
  expect(JSON.stringify(server.requests.at(-1)?.body)).toContain('Count the files')
  expect(await store.get(childSessionId)).toMatchObject({
    source: 'side-question',
    parentSessionId: 'chat',
    parentAgentId: 'side-question',
    isSubagent: true,
    cwd,
  })
})

test('a side question waits for its first turn, and its answer can be handed in until it has arrived', async () => {
  const { core, server, service, store, configure } = await openWorld()
  server.play(['There are 12.'])
  await core.start({ config: configure('chat'), prompt: 'Count the files' })
  const { childSessionId } = await createSideQuestionFork(store, {
    ...asked,
    parentSessionId: 'chat',
    workspace: { mode: 'read-only' },
  })
  // The fork has had no turn yet, and this sweep must not end it: its status is still idle further
  // down.
  await core.reconcileDeadSessions()
  const sent: unknown[] = []
  let isFull = true
  const publisher = createSideQuestionMailboxPublisher({
    send(message) {
      if (isFull) throw new Error('disk full')
      // The message carries its card as JSON text. Parsing it here lets the card be compared as an
      // object with the one that is returned.
      sent.push({ ...message, text: JSON.parse(message.text) as unknown })
    },
  })
  const answer = { childSessionId, status: 'failed', error: 'Nobody knows.' } as const
  // Delivery fails first, and the session must then stay idle. Had it been marked as failed before
  // the message was sent, the answer would look settled although the parent had never received it.
  await expect(completeSideQuestionFork(store, publisher, answer)).rejects.toThrow('disk full')
  expect(await service.getSession(childSessionId)).toMatchObject({ status: 'idle' })
  isFull = false
  const card = await completeSideQuestionFork(store, publisher, answer)
  expect(await service.getSession(childSessionId)).toMatchObject({ status: 'failed', exitCode: 1 })
  expect(card).toMatchObject({ anchorMessageId: 'm1', error: 'Nobody knows.' })
  // The correlation id is built from the card's result id, which ties the message to this one
  // answer.
  const correlationId = `side-question:${card.resultId}`
  expect(sent).toEqual([{ sourceSessionId: childSessionId, targetSessionId: 'chat', correlationId, text: card }])
})

test('nothing is stored and no copy made of a side question that is refused', async () => {
  const { core, cwd, server, service, store, configure } = await openWorld()
  server.play(['There are 12.'])
  await core.start({ config: configure('chat'), prompt: 'Count the files' })
  const copies: string[] = []
  const worktreeManager = {
    async createWorktree({ newBranch: branch }: { newBranch: string }) {
      copies.push(branch)
      return { path: join(cwd, 'copy'), branch }
    },
  }
  const input = { ...asked, parentSessionId: 'chat', workspace: { mode: 'worktree' }, worktreeManager }
  // Each row spoils one part of an otherwise valid input and names a piece of the expected error.
  // The 101 context items, for instance, are one more than the 100 allowed.
  const refusals = [
    [{ parentSessionId: 'gone' }, 'Unknown parent session: gone'],
    [{ question: ' ' }, 'question'],
    [{ childSessionId: 'chat' }, 'Session already exists: chat'],
    [{ run: { costBudgetUsd: 0 } }, 'costBudgetUsd'],
    [{ run: { modelId: '' } }, 'modelId'],
    [{ context: { items: Array(101).fill(context.items[0]) } }, 'exceeds 100 items'],
    [{ worktreeManager: undefined }, 'must be resolved by WorktreeManager'],
  ] as const
  for (const [fields, reason] of refusals) {
    await expect(createSideQuestionFork(store, { ...input, ...fields })).rejects.toThrow(reason)
  }
  // No branch was requested, and the one session left is the parent, so each refusal came before
  // anything was created.
  expect([copies, (await service.listSessions()).length]).toEqual([[], 1])

  // The same input without a spoiled field goes through, which shows that the rows above failed
  // for their own reasons. The fork works in the path and branch that the manager returned.
  const { workspace } = await createSideQuestionFork(store, input)
  expect(workspace).toMatchObject({ workspaceRoot: join(cwd, 'copy'), branch: copies[0] })
})
