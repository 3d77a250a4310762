import { mkdtemp, readFile, realpath, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { SessionRuntime } from '@loomdesk/engine-agents'
import { createBuiltinToolsList } from '@loomdesk/engine-core'
import { createHandlerAsync } from '@loomdesk/engine-llms'
import type { SessionStreamEvent } from '@loomdesk/engine-shared'
import { expect, onTestFinished, test } from 'vitest'
import { startModelServer } from '../support/modelServer/index.ts'

test.each([
  { providerId: 'openai-compatible', modelId: 'pretend-large' },
  { providerId: 'anthropic', modelId: 'claude-opus-5-5' },
])('a session works on files through $providerId, and goes on after a stop', async ({ providerId, modelId }) => {
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'session-')))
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
    await rm(folder, { recursive: true })
  })
  await writeFile(join(folder, 'a.txt'), 'one')

  server.play([
    [{ think: 'One edit will do.' }, { call: 'editor', input: { path: 'a.txt', old_text: 'one', new_text: 'two' } }],
    'Done.',
    [{ call: 'run_commands', input: { commands: ['sleep 60'] } }],
    'We go on.',
  ])
  const edited = await session.continue({ userMessage: 'Change the file.' })
  expect(edited).toMatchObject({ finishReason: 'completed', text: 'Done.', toolCalls: [{ name: 'editor' }] })
  await expect(readFile(join(folder, 'a.txt'), 'utf8')).resolves.toBe('two')

  const stopAtCommand = (event: SessionStreamEvent) => {
    if (event.type === 'content_start' && event.contentType === 'tool') session.abort('Stopped by the person')
  }
  session.subscribeEvents(stopAtCommand)
  await expect(session.continue({ userMessage: 'Wait a minute.' })).resolves.toMatchObject({ finishReason: 'aborted' })
  await expect(session.continue({ userMessage: 'Go on.' })).resolves.toMatchObject({ text: 'We go on.' })
})
