/*
 * Follows downloads and uploads from the call that starts them to their last event, against an
 * Ollama server of the fixture. The server can be held at a named moment, which lets a test look
 * at a phase, cancel in it or restart the application before it goes on. State is read in three
 * places: the events heard, the list of active transfers, and the requests that reached the
 * server.
 */
import { createHash, randomUUID } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { PullProgress, UploadProgress } from '@loomdesk/ipc/areas/ollama'
import { expect, onTestFinished, test } from 'vitest'
import { openApplication } from '../../../test/support/openApplication.ts'
import { openOllamaWorld } from './ollama.fixture.ts'

const MODEL = 'qwen3:8b'
/**
 * Drops repeats that follow each other, as progress comes many times in one phase: "hashing,
 * hashing, creating" becomes "hashing, creating". A phase that returns later is kept.
 */
const phasesOf = (payloads: readonly unknown[]) => {
  const phases = payloads.map((payload) => (payload as PullProgress | UploadProgress).phase)
  return phases.filter((phase, index) => phase !== phases[index - 1])
}

/** Has connections end as after five silent minutes, but at once. */
function shortenPatience(): void {
  // The built-in `fetch` finds its dispatcher under this registered symbol.
  const name = Symbol.for('undici.globalDispatcher.1')
  // The class is taken from the dispatcher in place, so that undici need not be imported.
  const connections = Reflect.get(globalThis, name) as { constructor: new (options: object) => object }
  Reflect.set(globalThis, name, new connections.constructor({ headersTimeout: 1, bodyTimeout: 1 }))
  // The dispatcher belongs to the whole process, so leaving it would cut off the connections of
  // later tests.
  onTestFinished(() => void Reflect.set(globalThis, name, connections))
}

test('a download goes on through a long silence, and its model is there once the server has closed the answer', async () => {
  const { ollama, invoke, heard } = await openOllamaWorld()
  const letGo = ollama.hold('verifying')
  const pull = { providerId: ollama.id, model: MODEL }
  shortenPatience()
  // Both calls are answered, but the server must see a single request for this model, which is
  // checked below.
  await Promise.all([invoke('ollama:pull', pull), invoke('ollama:pull', pull)])
  await expect.poll(() => phasesOf(heard('ollama-pull')).at(-1)).toBe('verifying')
  // All bytes have arrived at 100 percent, yet the download stays active until the server is
  // through with it.
  await expect(invoke('ollama:pulls')).resolves.toMatchObject([{ ...pull, phase: 'verifying', percent: 100 }])
  // Others give up meanwhile.
  const request = { method: 'POST', body: JSON.stringify({ model: 'qwen3:4b' }) }
  // Proves that the short patience works: a plain `fetch` breaks off in the same silence that the
  // download survives.
  await expect(fetch(`${ollama.origin}/api/pull`, request).then((answer) => answer.text())).rejects.toThrow(
    /terminated|failed/,
  )
  // The model counts as changed only after the end of the answer, not once its bytes are there.
  expect(heard('ollama-models-changed')).toEqual([])
  letGo()
  await expect.poll(() => heard('ollama-models-changed')).toEqual([{ providerId: ollama.id }])
  expect(phasesOf(heard('ollama-pull'))).toEqual(['manifest', 'downloading', 'verifying', 'writing', 'done'])
  expect(heard('ollama-pull').at(-1)).toMatchObject({ percent: 100, completedBytes: 5.2e9, totalBytes: 5.2e9 })
  expect(ollama.requests.filter(({ path, body }) => path === '/api/pull' && body.model === MODEL)).toHaveLength(1)
  await expect(invoke('ollama:pulls')).resolves.toEqual([])
  // The change must also have led to a refresh of the provider, or the model could not be chosen.
  await expect.poll(async () => (await invoke('provider:modelOptions')).map(({ modelId }) => modelId)).toContain(MODEL)
})

test('a download that a restart of the computer has cut short goes on once its server answers, in one process only', async () => {
  const world = await openOllamaWorld()
  const { ollama, invoke, heard, restart, dataDir } = world
  const path = join(dataDir, 'ollama-pulls.json')
  const readPulls = () => JSON.parse(readFileSync(path, 'utf8')) as { pulls: object[] }
  const pull = { providerId: ollama.id, model: MODEL }
  ollama.hold('downloading')
  await invoke('ollama:pull', pull)
  await expect.poll(() => heard('ollama-pull').at(-1)).toMatchObject({ phase: 'downloading', percent: 40 })
  // Opens on the same data while the first still runs. It must neither start this download nor
  // take up the stored one.
  const second = await openApplication(world)
  await expect(second.invoke('ollama:pull', pull)).rejects.toThrow('Another LoomDesk')
  await expect(second.invoke('ollama:pulls')).resolves.toEqual([])
  await second.close()

  await ollama.stop()
  await expect
    .poll(() => heard('ollama-pull').at(-1))
    .toMatchObject({ phase: 'error', error: expect.stringContaining('What has arrived stays there') })
  // Adds an entry without a model to the stored list. It must be passed over and not cost the good
  // one its resumption.
  await restart(() => {
    const stored = readPulls()
    stored.pulls.push({ providerId: ollama.id })
    writeFileSync(path, JSON.stringify(stored))
  })
  // The server is still down, so the download is listed as waiting instead of failing again.
  await expect.poll(() => invoke('ollama:pulls')).toMatchObject([{ ...pull, isWaiting: true }])
  // Called once more for the release that it returns, as the first one was not kept.
  ollama.hold('downloading')()
  await ollama.restart()
  // Waits longer than `expect.poll` does by default, since the download finds out in its own time
  // that the server is back.
  await expect.poll(() => ollama.installed.has(MODEL), { timeout: 10_000 }).toBe(true)
  expect(heard('ollama-pull')).toContainEqual(expect.objectContaining({ phase: 'done' }))
  // Once finished, nothing may stay in the file, or the next start would download again.
  await expect.poll(readPulls).toMatchObject({ pulls: [] })
})

test('a download that fails says why, and one that is cancelled leaves its parts to the next', async () => {
  const { ollama, invoke, heard } = await openOllamaWorld()
  const providerId = ollama.id
  await invoke('ollama:pull', { providerId, model: 'nothing:1b' })
  await expect
    .poll(() => heard('ollama-pull').at(-1))
    .toMatchObject({
      phase: 'error',
      error: 'pull model manifest: file does not exist',
    })
  const letGo = ollama.hold('downloading')
  await invoke('ollama:pull', { providerId, model: MODEL })
  await expect.poll(async () => (await invoke('ollama:pulls'))[0]?.percent).toBe(40)
  // Names are compared without case, so "QWEN3:8B" cancels "qwen3:8b".
  await invoke('ollama:cancelPull', { providerId, model: MODEL.toUpperCase() })
  await expect.poll(() => heard('ollama-pull').at(-1)).toMatchObject({ phase: 'cancelled' })
  // Cancelling is an end of its own and not a failure, so it carries no error and changes no
  // models.
  expect(heard('ollama-pull').at(-1)).not.toHaveProperty('error')
  expect(heard('ollama-models-changed')).toEqual([])
  letGo()
})

test('a file becomes a model, and is sent only once', async () => {
  const { ollama, invoke, heard, root } = await openOllamaWorld()
  const filePath = join(root, 'Tiny.gguf')
  // Makes 4 + 36 × 60,000 = 2,160,004 bytes, which go out in three pieces of at most 1,048,576.
  // The random part gives a digest that the server cannot know yet.
  const content = `GGUF${randomUUID().repeat(60_000)}`
  writeFileSync(filePath, content)
  const digest = `sha256:${createHash('sha256').update(content).digest('hex')}`
  const tiny = { providerId: ollama.id, model: 'tiny' }
  const upload = { ...tiny, filePath }
  const ends = () =>
    heard('ollama-upload').filter((payload) => /done|error|cancelled/.test((payload as UploadProgress).phase))

  // Cancels once in each stage. While the server holds the HEAD request the phase is still
  // "hashing", as it changes only after the answer.
  for (const [moment, phase] of [
    ['hasBlob', 'hashing'],
    ['receiving', 'uploading'],
    ['creating', 'creating'],
  ] as const) {
    const letGo = ollama.hold(moment)
    // Remembers the ends of earlier rounds, so that only the one of this round is compared.
    const count = ends().length
    await invoke('ollama:upload', upload)
    await expect.poll(async () => (await invoke('ollama:uploads'))[0]?.phase).toBe(phase)
    const path = { hasBlob: 'HEAD', receiving: 'POST', creating: '/api/create' }[moment]
    // The blob requests are told apart by method, as they share a path that contains the digest.
    await expect.poll(() => ollama.requests.at(-1)).toMatchObject(path.startsWith('/') ? { path } : { method: path })
    await invoke('ollama:cancelUpload', tiny)
    await expect.poll(() => ends().slice(count)).toMatchObject([{ phase: 'cancelled' }])
    // Cancelling must also close the request, not just report the end.
    await expect.poll(() => ollama.countOpenRequests()).toBe(0)
    letGo()
  }
  expect(ollama.installed.has('tiny:latest')).toBe(false)

  // The third round was cancelled after the server had received the file, so now the HEAD request
  // finds it and nothing is sent again.
  await invoke('ollama:upload', upload)
  await expect.poll(() => ends().at(-1)).toMatchObject({ phase: 'done', percent: 100 })
  expect(phasesOf(heard('ollama-upload')).slice(-4)).toEqual(['hashing', 'skipped', 'creating', 'done'])
  expect(ollama.requests.findLast(({ path }) => path === '/api/create')?.body).toEqual({
    model: 'tiny',
    files: { 'model.gguf': digest },
  })
  // One change in all: the three cancelled rounds reported none.
  await expect.poll(() => heard('ollama-models-changed')).toEqual([{ providerId: ollama.id }])

  // "Tiny" means the installed "tiny:latest", as neither case nor a missing tag makes another
  // model. The answer comes instead of an upload, so none may stay listed.
  await expect(invoke('ollama:upload', { ...upload, model: 'Tiny' })).resolves.toEqual({ wouldReplace: 'tiny:latest' })
  await expect(invoke('ollama:uploads')).resolves.toEqual([])
  await expect(invoke('ollama:upload', { ...upload, replace: true })).resolves.toEqual({})
  await expect.poll(() => invoke('ollama:uploads')).toEqual([])
})

// The first file is shorter than the four bytes that are compared. The second passes that check
// and is refused for its name alone.
test.each([
  ['notes.gguf', 'GG', 'notes.gguf" is not a GGUF file'],
  ['big-00001-of-00003.gguf', 'GGUF', 'one of 3 parts'],
])('%s is refused before anything is sent', async (name, content, refusal) => {
  const { ollama, invoke, root } = await openOllamaWorld()
  writeFileSync(join(root, name), content)
  const upload = { providerId: ollama.id, model: 'new', filePath: join(root, name) }
  await expect(invoke('ollama:upload', upload)).rejects.toThrow(refusal)
  expect(ollama.requests.filter(({ path }) => path.startsWith('/api/blobs'))).toEqual([])
})
