import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ChannelAnswer, ChannelArguments, ChannelName } from '@loomdesk/ipc'
import { expect, onTestFinished, test } from 'vitest'
import { type AnswerPart, type ModelRequest, startModelServer } from '../../test/support/modelServer/index.ts'
import { openTestBase } from '../../test/support/serviceBase.ts'
import { LOCAL_DEVICE_ID } from './ipc/index.ts'
import { openServices } from './services.ts'

/** The whole application without its window, with a pretend model. */
async function openWorld() {
  const server = await startModelServer({ strict: true })
  const account = { id: 'a', type: 'openai-compatible', name: 'A', baseUrl: server.url, models: ['pretend-large'] }
  const base = openTestBase({ settings: { providers: [account] } })
  const { dispatch, disposers } = await openServices({
    base,
    version: '0',
    systemLocale: 'en-US',
    openExternal: async () => {},
  })
  onTestFinished(async () => {
    for (const { dispose } of disposers) await dispose()
    await server.close()
  })
  const invoke = <C extends ChannelName>(channel: C, ...[input]: ChannelArguments<C>) =>
    dispatch(channel, input, { deviceId: LOCAL_DEVICE_ID }) as Promise<ChannelAnswer<C>>
  const project = join(base.root, 'project')
  mkdirSync(project)
  return {
    ...base,
    server,
    invoke,
    project,
    create: async () =>
      (await invoke('session:create', { projectPath: project, environmentId: 'local', mode: 'yolo' })).id,
    /** What the model has been told at its last request. */
    readLast: () => JSON.stringify(server.requests.findLast(({ body }) => body.tools)?.body),
  }
}

/** Reads what a notice in the conversation names. */
const read =
  (input: object) =>
  ({ body }: ModelRequest): AnswerPart => {
    const [id] = /art_[\w-]+/.exec(JSON.stringify(body)) ?? []
    return { call: 'read_attachment', input: { id, ...input } }
  }

test('an agent finds the one error in a log of 5 MB that was cut for it', async () => {
  const { server, invoke, project, create, readLast } = await openWorld()
  const lines = Array.from({ length: 100_000 }, (_, index) => `${index} all is well, and has been for long\n`)
  lines[50_000] = 'ERROR: the cause\n'
  const log = lines.join('')
  writeFileSync(join(project, 'log'), log)
  const offset = log.indexOf('ERROR')
  server.play([
    { call: 'run_commands', input: { commands: ['cat log'] } },
    read({ search: 'error' }),
    read({ offset }),
    'Found.',
  ])
  const sessionId = await create()
  await invoke('session:send', { sessionId, text: 'Why?' })
  await expect.poll(readLast).toContain(`ERROR: the cause\\\\n50001 all is well`)
  expect(readLast()).toContain(`{\\"offset\\":${offset},\\"text\\":\\"ERROR: the cause\\"}`)
})
