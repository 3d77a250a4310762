/*
 * Runs the application's services against a pretend model server, to show that an agent can get
 * back what its conversation only names: the whole of a log that was cut, and attached files after
 * the conversation was summed up. Each test opens its own world, scripts the model with
 * `server.play`, sends messages through the channels, and polls until the texts or the last
 * request show the outcome. Some scripted answers are functions of the request, because ids exist
 * only once the services have made them.
 */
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
  const providers = [{ ...account, apiKey: 'sk-pretend', modelVision: { 'pretend-large': 'yes' } }]
  const base = openTestBase({ settings: { providers } })
  const { dispatch, disposers } = await openServices({
    base,
    version: '0',
    systemLocale: 'en-US',
    openExternal: async () => {},
  })
  onTestFinished(async () => {
    // Disposers run one after another, and the model server closes last, so a service that is
    // still shutting down finds it open.
    for (const { dispose } of disposers) await dispose()
    await server.close()
  })
  // The rest tuple ties the input to the channel's name. Every call comes from the local device,
  // which is why `stage` may name `w` as the owner: `resolveOwner` keeps a named device only for
  // local requests.
  const invoke = <C extends ChannelName>(channel: C, ...[input]: ChannelArguments<C>) =>
    dispatch(channel, input, { deviceId: LOCAL_DEVICE_ID }) as Promise<ChannelAnswer<C>>
  /** What the window does with a small file before it is sent. */
  const stage = async (sessionId: string, name: string, content: Buffer | string) => {
    const contentBase64 = Buffer.from(content).toString('base64')
    const { attachmentId } = await invoke('attachment:stage', { sessionId, deviceId: 'w', name, contentBase64 })
    // Promoting has to name the same owner as staging. One id goes in, so the first entry of the
    // answer is the attachment.
    const [attachment] = await invoke('attachment:promote', { sessionId, deviceId: 'w', attachmentIds: [attachmentId] })
    return attachment!
  }
  const project = join(base.root, 'project')
  mkdirSync(project)
  return {
    ...base,
    server,
    invoke,
    stage,
    project,
    create: async () =>
      (await invoke('session:create', { projectPath: project, environmentId: 'local', mode: 'yolo' })).id,
    /** What people and the agent have said. */
    readTexts: async (sessionId: string) =>
      (await invoke('session:readMessages', { sessionId })).flatMap(({ content }) =>
        typeof content === 'string'
          ? [content]
          : content.flatMap((block) => (block.type === 'text' ? [block.text] : [])),
      ),
    /** What the model has been told at its last request. */
    readLast: () => JSON.stringify(server.requests.findLast(({ body }) => body.tools)?.body),
  }
}

/** Reads what a notice in the conversation names. */
const read =
  (input: object) =>
  ({ body }: ModelRequest): AnswerPart => {
    // The body holds the whole conversation and `exec` takes the first match, so a second read in
    // the same turn names the same artifact as the first.
    const [id] = /art_[\w-]+/.exec(JSON.stringify(body)) ?? []
    return { call: 'read_attachment', input: { id, ...input } }
  }

test('an agent finds the one error in a log of 5 MB that was cut for it', async () => {
  const { server, invoke, project, create, readLast } = await openWorld()
  const lines = Array.from({ length: 100_000 }, (_, index) => `${index} all is well, and has been for long\n`)
  lines[50_000] = 'ERROR: the cause\n'
  const log = lines.join('')
  writeFileSync(join(project, 'log'), log)
  // The 50,000 lines before it hold 238,890 digits and 36 other characters each, which puts the
  // error at 2,038,890. The text is plain ASCII, so characters and bytes count the same.
  const offset = log.indexOf('ERROR')
  // The answers are played in order. The command must come first, as its cut output brings the id
  // that both reads look for.
  server.play([
    { call: 'run_commands', input: { commands: ['cat log'] } },
    read({ search: 'error' }),
    read({ offset }),
    'Found.',
  ])
  const sessionId = await create()
  await invoke('session:send', { sessionId, text: 'Why?' })
  await expect.poll(readLast).toContain(`ERROR: the cause\\\\n50001 all is well`)
  // The answer to the search still stands in the last request, which repeats the conversation so
  // far. Its quotes are escaped only once, and the match comes without its line break.
  expect(readLast()).toContain(`{\\"offset\\":${offset},\\"text\\":\\"ERROR: the cause\\"}`)
})

const picture = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)

/** Calls the tool for the attachment of that name. */
const readNamed =
  (name: string) =>
  ({ body }: ModelRequest): AnswerPart => {
    // Relies on the notice giving the name right after the id, in JSON that was escaped once more.
    // The name goes into the pattern as it is, so the dot in `a.png` matches any character.
    const [, id] = new RegExp(`"(att_[\\w-]+)\\\\",\\\\"name\\\\":\\\\"${name}`).exec(JSON.stringify(body)) ?? []
    return { call: 'read_attachment', input: { id } }
  }

/**
 * Names neither attachment, so `readNamed` cannot get an id from this text.
 */
const SUMMARY = `## 1. Primary Request and Intent
Look at the picture.
## 7. Pending Tasks
None that anybody knows of.
## 8. Current Work
Looking.`

test('an agent sees the pictures of a message at once, and finds all of it when its conversation was summed up', async () => {
  const { server, invoke, create, readLast, readTexts, stage } = await openWorld()
  // Answers are picked by the text of the message. The request for a summary matches neither text
  // and gets the one under `*`.
  server.play({
    Look: ['I see.'],
    'Look again': [readNamed('a.png'), readNamed('notes.txt'), 'Found.'],
    '*': [SUMMARY],
  })
  const sessionId = await create()
  const attachments = [await stage(sessionId, 'a.png', picture), await stage(sessionId, 'notes.txt', 'My notes')]
  // The same picture goes along a second time, as if pasted.
  const images = [`data:image/png;base64,${picture.toString('base64')}`]
  await invoke('session:send', { sessionId, text: 'Look', images, attachments })
  await expect.poll(() => readTexts(sessionId)).toContain('I see.')
  // One for the attached picture and one for the pasted one; the notes add none. With the colon
  // the pattern finds only the key, not a value of the same name.
  expect(readLast().match(/"image_url":/g)).toHaveLength(2)

  // The answer can be readable before its turn is over, so the summing up waits until the session
  // is idle.
  await expect.poll(async () => (await invoke('session:get', { sessionId }))?.state).toBe('idle')
  expect(await invoke('session:compact', { sessionId })).toMatchObject({ compacted: true })
  await invoke('session:send', { sessionId, text: 'Look again' })
  await expect.poll(() => readTexts(sessionId)).toContain('Found.')
  expect(readLast()).toContain('My notes')
  // The two earlier pictures have gone with the summary. The one left is what the tool read for
  // `a.png`.
  expect(readLast().match(/"image_url":/g)).toHaveLength(1)
})

test('a model that refuses an attached picture goes on without it', async () => {
  const { server, invoke, create, readLast, readTexts, stage } = await openWorld()
  const refusal = { fail: 400, message: 'Images are not supported.' }
  // The answer depends on the request, so one entry serves both: it refuses while there is a
  // picture in the body and answers the retry without one.
  server.play([({ body }) => (JSON.stringify(body).includes('image_url') ? refusal : 'I see none.')])
  const sessionId = await create()
  const attachments = [await stage(sessionId, 'a.png', picture), await stage(sessionId, 'notes.txt', 'x')]
  await invoke('session:send', { sessionId, text: 'Look', attachments })
  // The retry needs a turn that has already failed, so the test waits for that state first.
  await expect.poll(async () => (await invoke('session:get', { sessionId }))?.state).toBe('error')
  await invoke('session:retry', { sessionId, withoutImages: true })
  await expect.poll(() => readTexts(sessionId)).toContain('I see none.')
  expect(readLast()).toContain('notes.txt')
  // Not just the picture but its name must be gone, while the notes are still named.
  expect(readLast()).not.toContain('a.png')
})
