/*
 * Plays a model that writes a key into a tool call, and checks that the tool receives it in clear.
 * The scripted answers are used up in a single turn. Afterwards the test searches the model's
 * requests, the session's events and the files of the data directory for the key.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { createTool } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { z } from 'zod'
import type { ModelRequest } from '../../../test/support/modelServer/index.ts'
import { isTurnEnd } from './openSessions.fixture.ts'
import { prepareWorld } from './prepareWorld.fixture.ts'

const key = 'sk-live-8fJ2kQ'

const save = (value: string) => ({ call: 'keys_save', input: { name: 'shop', value } })

/** How the model sees the key in its earlier calls. */
const readMarker = ({ body }: ModelRequest) => /\[secret \w+\]/.exec(JSON.stringify(body))?.[0] ?? 'nothing'

test('a key that a model writes into a call reaches its tool, and nobody else', async () => {
  const { server, dataDir, project, start } = await prepareWorld()
  const saved: unknown[] = []
  const tool = createTool({
    name: 'keys_save',
    description: 'Saves a secret.',
    inputSchema: z.object({ name: z.string(), value: z.string() }),
    declaration: { owner: 'application', effects: ['write'], targets: () => [], secretFields: ['value'] },
    // `void` drops the new length that `push` returns, so the tool answers nothing.
    execute: async (input) => void saved.push(input),
  })
  const run = await start({
    modules: [{ tools: () => ({ identity: 'keys', category: 'workspace', tools: [tool] }) }],
  })
  // The third answer is JSON cut off before its closing quote and brace, so it cannot be parsed
  // although it holds the key. The next two send markers in place of the key, one read from the
  // request and one made up. `saved` must still end with one entry.
  server.play([
    save(key),
    { call: 'tool_search', input: { name: 'keys_save', load: true } },
    { call: 'keys_save', input: `{"name": "shop", "value": "${key}` },
    // Models repeat a call as they see it.
    (request) => save(readMarker(request)),
    save('[secret 00000000]'),
    'Saved.',
  ])
  const { id: sessionId } = run.create(project, { mode: 'ask' })
  await run.sessions.delivery.send({ sessionId, text: 'Save the key of the shop' })
  await run.approve()
  await run.event(isTurnEnd)
  await run.sessions.endings.stop(sessionId)

  expect(saved).toStrictEqual([{ name: 'shop', value: key }])
  // The last request follows the call with the made-up marker, so it carries the reply to that
  // call.
  expect(JSON.stringify(server.requests.at(-1)?.body)).toContain('no longer known')
  expect(JSON.stringify(server.requests.map(({ body }) => body))).not.toContain(key)
  expect(JSON.stringify(run.events)).not.toContain(key)
  const files = readdirSync(dataDir, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  // Compares raw bytes, so binary files count too, and keeps the entries so that a failure names
  // the files.
  const telling = files.filter(({ parentPath, name }) => readFileSync(join(parentPath, name)).includes(key))
  expect(telling).toStrictEqual([])
})
