/*
 * Runs the application against a model server that plays scripted answers, to see how a picture
 * reaches a model that takes none. The settings mark the session's model as without vision and
 * name a second one as its helper. Each test sends messages, waits until the turn has ended, and
 * then looks at the requests that the server has got or at the stored conversation. Application
 * and server are closed when the test finishes.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { visionAuxiliaryAgent } from '@loomdesk/ipc/areas/provider'
import { expect, onTestFinished, test } from 'vitest'
import { type Script, startModelServer } from '../../../test/support/modelServer/index.ts'
import { pngPicture } from '../../../test/support/picture.ts'
import { openApplication } from '../../../test/support/openApplication.ts'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { describeProvider, MODEL } from '../../../test/support/sessionServices.ts'

const helper = { providerId: MODEL.providerId, modelId: 'pretend-small' }
const picture = pngPicture()
const images = [`data:image/png;base64,${picture}`]

/** A session whose model takes no pictures. `sees` is what is known of the other one. */
async function openWorld({ sees = 'yes', describes = ['A cat.'] }: { sees?: string; describes?: Script } = {}) {
  const server = await startModelServer({ strict: true })
  const settings = describeProvider(server.url)
  const [provider] = settings.providers
  // A falsy `sees` leaves the helper out of the map altogether, so that nothing is known about its
  // vision.
  const modelVision = { [MODEL.modelId]: 'no', ...(sees && { [helper.modelId]: sees }) }
  const base = openTestBase({
    settings: { language: 'en', 'models.visionAuxiliaryAgent': helper, providers: [{ ...provider, modelVision }] },
  })
  const project = join(base.root, 'project')
  mkdirSync(project)
  // The same bytes as in `images`. The id of a description is a hash of the picture's data, so the
  // attached picture and the file share one text.
  writeFileSync(join(project, 'a.png'), Buffer.from(picture, 'base64'))
  const read = { call: 'read_files', input: { files: [{ path: 'a.png' }] } }
  server.play({ Look: ['I see.'], Read: [read, 'Read.'], 'Describe this picture.': describes })

  // Reassigned by `restart`. The functions below and the cleanup read the variable when they run,
  // and so reach the application that is open now.
  let run = await openApplication(base)
  onTestFinished(async () => {
    await run.close()
    await server.close()
  })
  const session = { projectPath: project, environmentId: 'local', mode: 'yolo', ...MODEL } as const
  const { id: sessionId } = await run.invoke('session:create', session)
  return {
    ...base,
    /** Answers the state in which the turn has left the session. */
    async send(text: string, message: { images?: string[] } = {}) {
      await run.invoke('session:send', { sessionId, text, ...message })
      // A failed turn ends the wait as well, so a test that needs success has to check the state
      // itself.
      await expect.poll(async () => (await run.invoke('session:get', { sessionId }))?.state).toMatch(/idle|error/)
      return run.invoke('session:get', { sessionId })
    },
    async retry(withoutImages: boolean) {
      await run.invoke('session:retry', { sessionId, withoutImages })
      await expect.poll(async () => (await run.invoke('session:get', { sessionId }))?.state).toMatch(/idle|error/)
      return run.invoke('session:get', { sessionId })
    },
    readFailure: async () => (await run.invoke('session:readTurns', { sessionId })).at(-1)?.failure,
    readConversation: async () => JSON.stringify(await run.invoke('session:readMessages', { sessionId })),
    async restart() {
      await run.close()
      run = await openApplication(base)
    },
    // The server outlives a restart of the application, so questions from before it are counted,
    // too.
    countQuestions: () => server.requests.filter(({ body }) => body.model === helper.modelId).length,
    /** Reads what the session's model has got with its last request. */
    readLast: () => JSON.stringify(server.requests.findLast(({ body }) => body.tools)?.body.messages),
  }
}

test('a model that takes no pictures reads what they show, and each is looked at once', async () => {
  const { send, readLast, readConversation, restart, countQuestions } = await openWorld()
  const before = await send('Look', { images })
  expect(readLast()).toContain(String.raw`[Image description]\nA cat.`)
  await send('Read')
  // Two occurrences split the text into three parts: one for the attached picture, one for the
  // file that the tool has read.
  expect(readLast().split('A cat.')).toHaveLength(3)
  // Descriptions held in memory are lost here. The count of one below therefore holds only if the
  // text comes from the record on disk.
  await restart()
  await send('Look')
  expect(readLast().split('A cat.')).toHaveLength(3)
  expect(readLast()).not.toContain('image_url')
  expect(countQuestions()).toBe(1)
  expect(before?.spentUsd).toBeGreaterThan(0)
  // The stored conversation still has both pictures themselves. Words replace them only in what is
  // sent to the model.
  expect((await readConversation()).split(picture)).toHaveLength(3)
})

test.each([
  ['no other model', null],
  ['one whose provider is gone', { providerId: 'gone', modelId: 'm' }],
])('with %s, a picture is refused while the person still has it', async (_, choice) => {
  const { config, send, readConversation } = await openWorld()
  await config.set(visionAuxiliaryAgent, choice)
  await expect(send('Look', { images })).rejects.toThrow('there is no auxiliary agent with vision')
  // The refusal comes before the message is stored, so nothing of it is left in the session.
  expect(await readConversation()).toBe('[]')
})

test('a picture that nobody can read, or describe by a damaged setting, is refused', async () => {
  const { dataDir, send, readConversation } = await openWorld()
  await expect(send('Look', { images: ['https://a.example/cat.png'] })).rejects.toThrow('This image cannot be read')
  const file = join(dataDir, 'config.json')
  const settings = JSON.parse(readFileSync(file, 'utf8')) as object
  // Written straight to the file, with a helper that lacks its `modelId`.
  writeFileSync(file, JSON.stringify({ ...settings, 'models.visionAuxiliaryAgent': { providerId: 'p' } }))
  await expect(send('Look', { images })).rejects.toThrow('auxiliary agent with vision is not valid')
  expect(await readConversation()).toBe('[]')
  // A message without a picture gets through although the setting is still damaged.
  expect(await send('Look')).toMatchObject({ state: 'idle' })
})

test.each([
  ['takes none itself', { sees: 'no' }, 'takes no images', 'images'],
  ['may take none', { sees: '' }, 'Nobody knows whether', 'images'],
  ['fails', { describes: [{ fail: 400, message: 'Too dark.' }] }, 'Too dark.', undefined],
])('when the other model %s, the turn says so, and can go on without the picture', async (_, world, message, kind) => {
  const { send, retry, readFailure, readLast } = await openWorld(world)
  const failed = await send('Look', { images })
  expect(failed).toMatchObject({ state: 'error' })
  const failure = await readFailure()
  expect(failure?.message).toContain(message)
  expect(failure?.kind).toBe(kind)
  // The helper's requests carry no tools and are passed over by `readLast`. Nothing found means
  // that the session's model was not asked at all.
  expect(readLast()).toBe(undefined)
  expect(await retry(true)).toMatchObject({ state: 'idle' })
})
