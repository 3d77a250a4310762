/*
 * Drives the session and agent runtimes directly, without a core around them, against a scripted
 * model server. Replies are queued with play before a turn, and the turn's result, the files in
 * the folder or the log then show what the runtime made of them. The cases cover tool use, a stop
 * in mid-turn, a refused overlong conversation and a failed request. Each test has its own server,
 * which is closed after the sessions that talk to it.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { AgentRuntime, type SessionPrepareTurn, SessionRuntime } from '@loomdesk/engine-agents'
import { createBuiltinToolsList } from '@loomdesk/engine-core/tools'
import { createHandlerAsync } from '@loomdesk/engine-llms'
import type { SessionStreamEvent } from '@loomdesk/engine-shared'
import { expect, onTestFinished, test } from 'vitest'
import { useFolder } from '../support/folder.ts'
import { startModelServer } from '../support/modelServer/index.ts'

test.each([
  { providerId: 'openai-compatible', modelId: 'pretend-large' },
  { providerId: 'anthropic', modelId: 'claude-opus-5-5' },
])('a session works on files through $providerId, and goes on after a stop', async ({ providerId, modelId }) => {
  const folder = useFolder()
  const server = await startModelServer()
  const session = new SessionRuntime(
    {
      providerId,
      modelId,
      apiKey: 'sk-pretend',
      baseUrl: server.url,
      systemPrompt: 'You are a careful engineer.',
      thinking: true,
      tools: createBuiltinToolsList({ cwd: folder, providerId, modelId }),
    },
    { createHandler: createHandlerAsync },
  )
  onTestFinished(async () => {
    await session.shutdown()
    await server.close()
  })
  await writeFile(join(folder, 'a.txt'), 'one')

  // The replies are used in order across three turns. The first turn takes two, the edit and then
  // the closing text; the stopped turn takes the sleeping command; the last turn takes the final
  // text.
  server.play([
    [{ think: 'One edit will do.' }, { call: 'editor', input: { path: 'a.txt', old_text: 'one', new_text: 'two' } }],
    'Done.',
    [{ call: 'run_commands', input: { commands: ['sleep 60'] } }],
    'We go on.',
  ])
  const edited = await session.continue({ userMessage: 'Change the file.' })
  expect(edited).toMatchObject({ finishReason: 'completed', text: 'Done.', toolCalls: [{ name: 'editor' }] })
  await expect(readFile(join(folder, 'a.txt'), 'utf8')).resolves.toBe('two')

  // The stop comes as soon as a tool call starts to appear, so the test never sits through the 60
  // seconds of sleep.
  const stopAtCommand = (event: SessionStreamEvent) => {
    if (event.type === 'content_start' && event.contentType === 'tool') session.abort('Stopped by the person')
  }
  // Subscribed only after the first turn, because the listener would otherwise stop the editor
  // call as well. It may stay on for the last turn, whose reply holds no tool call.
  session.subscribeEvents(stopAtCommand)
  await expect(session.continue({ userMessage: 'Wait a minute.' })).resolves.toMatchObject({ finishReason: 'aborted' })
  await expect(session.continue({ userMessage: 'Go on.' })).resolves.toMatchObject({ text: 'We go on.' })
})

test('a conversation that is too long for the model says so, and is compacted where the session can do that', async () => {
  const server = await startModelServer()
  const connection = { providerId: 'anthropic', modelId: 'claude-opus-5-5', apiKey: 'sk-pretend', baseUrl: server.url }
  const plain = new SessionRuntime(connection, { createHandler: createHandlerAsync })
  // compact is declared further down as a const. That works because the body of a test runs after
  // the whole module has been evaluated.
  const compacting = new SessionRuntime({ ...connection, prepareTurn: compact }, { createHandler: createHandlerAsync })
  onTestFinished(async () => {
    await Promise.all([plain.shutdown(), compacting.shutdown()])
    await server.close()
  })

  const refusal = { fail: 400, message: 'prompt is too long: 210000 tokens > 200000 maximum' }
  // The reply depends on what the conversation starts with: anything but the summary is refused as
  // too long. The compacting session can therefore succeed only by sending its shortened messages.
  server.play([({ turns }) => (turns[0]?.text === 'A summary.' ? 'Fine.' : refusal)])
  await expect(plain.continue('Hello')).resolves.toMatchObject({
    finishReason: 'error',
    text: expect.stringMatching(/^The conversation is too long for the model's context window: HTTP 400/),
  })
  await expect(compacting.continue('Hello')).resolves.toMatchObject({ finishReason: 'completed', text: 'Fine.' })
})

/**
 * Without forceCompaction this gives back a falsy value and replaces nothing. With it, the whole
 * conversation becomes one user message, which is the text that the server's reply looks for.
 */
const compact: SessionPrepareTurn = async ({ forceCompaction }) =>
  forceCompaction && { messages: [{ role: 'user', content: 'A summary.' }] }

test('an agent reaches the model that its configuration names, and a failed request leaves its size in the log', async () => {
  const server = await startModelServer()
  onTestFinished(() => server.close())
  server.play(['Hello.', { fail: 400 }])
  const log: unknown[] = []
  const agent = new AgentRuntime({
    providerId: 'openai-compatible',
    modelId: 'pretend-large',
    apiKey: 'sk-pretend',
    baseUrl: server.url,
    initialMessages: [{ id: 'm', role: 'user', createdAt: 0, content: [{ type: 'text', text: 'Hi' }] }],
    logger: { debug() {}, log: (message, metadata) => void log.push([message, metadata]) },
  })
  await expect(agent.run()).resolves.toMatchObject({ status: 'completed', outputText: 'Hello.' })
  await expect(agent.run()).resolves.toMatchObject({ status: 'failed' })
  // The 8 characters are "Hi" (2) and "Hello." (6): the second run sends the answer of the first
  // along with the opening message.
  expect(log).toContainEqual(['Agent model request failed', expect.objectContaining({ visibleTextChars: 8 })])
  expect(JSON.stringify(log)).not.toContain('sk-pretend')
})
