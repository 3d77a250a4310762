/*
 * Plays whole conversations against a pretended Ollama server and checks what reaches it: when a
 * model is loaded, how much it is sent, and what is refused beforehand. Each test opens a world of
 * its own, scripts the answers with `server.play`, acts through `invoke` as the app's windows
 * would, and then reads the requests and chats that the server has recorded. Unless a test asks
 * for more, the model is served with a window of 4,096 tokens.
 */
import { expect, test } from 'vitest'
import { MODEL_ID, openOllamaWorld } from './ollama.fixture.ts'

test('a conversation that its server would cut is not sent, until the server gives the model more', async () => {
  const { ollama, server, createLocal, ask, invoke, heard } = await openOllamaWorld()
  server.play({
    '*': Array.from(
      { length: 12 },
      (_, index) => `It says hello, and that for the ${index}th time. ${'Hello. '.repeat(20)}`,
    ),
  })
  const sessionId = await createLocal()
  await ask(sessionId, 'Read the readme')
  // The newest message, the system prompt and the tools are counted together, plus 1,024 tokens
  // for an answer. That is more than 4,096 here, so even this short message fails, and summing up
  // earlier ones could not help.
  const [refused] = await invoke('session:readTurns', { sessionId })
  expect(refused).toMatchObject({ end: 'failed', failure: { kind: 'window' } })
  expect(refused?.failure?.message).toContain('Workshop lets llama3.1:8b read only 4096 tokens')
  const option = (await invoke('provider:modelOptions')).find(({ modelId }) => modelId === MODEL_ID)
  expect(option).toMatchObject({ contextWindow: 4_096, servedContextWindow: 4_096 })

  // The larger window is learned only when the model is prepared again before the retried message,
  // which then fits.
  await ollama.restart({ contextWindow: 32_768 })
  await invoke('session:retry', { sessionId })
  await expect
    .poll(async () => (await invoke('session:readTurns', { sessionId })).at(-1))
    .toMatchObject({ end: 'done' })
  // Together they are longer than what the model can read, so the earlier ones are summed up.
  for (const name of 'abcdef') await ask(sessionId, `Go on with this: ${`${name} and so on, `.repeat(1_500)}`)
  expect((await invoke('session:readTurns', { sessionId })).at(-1)).toMatchObject({ end: 'done' })
  // Shows that the conversation did outgrow the window: six messages of about 19,500 characters
  // each. Without this, the next check could pass merely because there was nothing to cut.
  expect(heard('compaction-boundary')).not.toEqual([])
  expect(ollama.chats.filter(({ wasCut }) => wasCut)).toEqual([])
})

test('a message waits while its model is loaded, and a stop ends that for good', async () => {
  const { ollama, server, createLocal, invoke, heard, readTexts } = await openOllamaWorld({ contextWindow: 65_536 })
  server.play(['Good morning.'])
  // Keeps the model from finishing its load until `letGo` is called, so the wait lasts longer than
  // the 300 ms after which people are told of it.
  const letGo = ollama.hold('loading')
  const sessionId = await createLocal()
  // Not awaited, as it settles only after the stop below. The `catch` is attached at once, so the
  // refusal becomes a text to check and no unhandled rejection.
  const stopped = invoke('session:send', { sessionId, text: 'First' }).catch(String)
  await expect.poll(() => heard('ollama-loading')).toMatchObject([{ loading: { model: MODEL_ID } }])
  await expect(invoke('ollama:loading', { sessionId })).resolves.toMatchObject({ providerName: 'Workshop' })
  await invoke('session:stop', { sessionId })
  await expect(stopped).resolves.toContain('stopped before its agent got the message')
  // The notice is taken back before the send fails, so awaiting `stopped` first makes this the
  // last event.
  expect(heard('ollama-loading').at(-1)).toEqual({ loading: null })

  letGo()
  await invoke('session:send', { sessionId, text: 'Second' })
  // "First" is missing from the texts although the load may now finish: the stop has ended that
  // message, and the second one began a wait of its own.
  await expect.poll(() => readTexts(sessionId)).toEqual(['Second', 'Good morning.'])
})

test('models without tools and models that run elsewhere are told apart, and the latter are never loaded', async () => {
  const cloud = {
    name: 'big:cloud',
    sizeBytes: 1,
    capabilities: ['completion', 'tools'],
    remoteHost: 'https://x.example:443',
  }
  const { addServer, server, project, invoke, ask } = await openOllamaWorld()
  const plain = { name: 'plain:latest', sizeBytes: 1 }
  const ollama = await addServer('Cloud', {
    models: [plain, cloud, { ...cloud, name: 'own:8b', remoteHost: undefined }],
  })
  const options = (await invoke('provider:modelOptions')).filter(({ providerId }) => providerId === ollama.id)
  // A model that reports no capabilities counts as one without tools. The host is shown without
  // its port, since 443 is the default for https.
  expect(options).toMatchObject([{ lacksTools: true }, { remoteHost: 'x.example' }, {}])
  // `toMatchObject` passes over properties it was not given, so that the cloud model has its tools
  // needs a check of its own.
  expect(options[1]).not.toMatchObject({ lacksTools: true })

  server.play(['From afar.'])
  const model = { providerId: ollama.id, modelId: cloud.name }
  const place = { projectPath: project, environmentId: 'local', mode: 'yolo' as const }
  const { id: sessionId } = await invoke('session:create', { ...place, ...model })
  // Whoever has only this server, and has not chosen yet, gets neither.
  for (const { id } of await invoke('provider:list')) if (id !== ollama.id) await invoke('provider:delete', { id })
  // Of the three models only `own:8b` has tools and runs on the server itself, so it is the one
  // chosen unasked.
  await expect(invoke('session:create', place)).resolves.toMatchObject({ modelId: 'own:8b' })
  await ask(sessionId, 'Hello')
  // The chat did go out, which gives the last check its meaning: `/api/generate` is how models are
  // loaded, and this one was used without it.
  expect(ollama.chats).not.toEqual([])
  const choice = { providerId: ollama.id, model: 'big:cloud' }
  await expect(invoke('ollama:load', choice)).rejects.toThrow('"big:cloud" runs at x.example')
  expect(ollama.requests.filter(({ path }) => path === '/api/generate')).toEqual([])
})

test('a conversation whose model was deleted goes to no other provider unasked', async () => {
  const { ollama, server, createLocal, ask, invoke } = await openOllamaWorld({ contextWindow: 32_768 })
  // "Two." stays ready, so a message that wrongly went out would be answered, and the refusal
  // below would be missed.
  server.play(['One.', 'Two.'])
  const sessionId = await createLocal()
  await ask(sessionId, 'Hello')
  await invoke('ollama:remove', { providerId: ollama.id, model: MODEL_ID })
  // The removal reaches the model options with a delay. Sending earlier could still find the model
  // there.
  await expect
    .poll(async () => (await invoke('provider:modelOptions')).map(({ modelId }) => modelId))
    .not.toContain(MODEL_ID)
  await expect(invoke('session:send', { sessionId, text: 'Go on' })).rejects.toThrow('sessionRefusal.unknownModel')
})

test('each server is told truly: one behind a key, one that has none, one that is dead', async () => {
  const { ollama, addServer, invoke } = await openOllamaWorld({ key: 'opensesame-1234' })
  await expect(invoke('ollama:status', { providerId: ollama.id })).resolves.toMatchObject({
    modelCount: 2,
    loadedCount: 0,
  })
  await invoke('ollama:load', { providerId: ollama.id, model: MODEL_ID })
  await expect(invoke('ollama:list', { providerId: ollama.id })).resolves.toMatchObject([
    { name: MODEL_ID, capabilities: ['completion', 'tools'], loaded: { contextLength: 4_096 } },
    { name: 'gemma:2b', capabilities: ['completion'] },
  ])
  await invoke('ollama:unload', { providerId: ollama.id, model: MODEL_ID })
  // Unloading is a request without a prompt that keeps the model for no time. The load before it
  // went to the same path, hence the last one is read.
  expect(ollama.requests.findLast(({ path }) => path === '/api/generate')?.body).toEqual({
    model: MODEL_ID,
    keep_alive: 0,
  })
  await invoke('ollama:remove', { providerId: ollama.id, model: 'gemma:2b' })
  await expect(invoke('ollama:list', { providerId: ollama.id })).resolves.toHaveLength(1)
  // This is what the model could read at most, unlike the 4,096 tokens with which it was loaded
  // above.
  await expect(invoke('ollama:show', { providerId: ollama.id, model: MODEL_ID })).resolves.toMatchObject({
    contextLength: 131_072,
  })

  const other = await addServer('Attic')
  // The server now wants a key that the app was never given, which has to read differently from a
  // server that does not answer.
  await other.restart({ key: 'another-key-5678' })
  await expect(invoke('ollama:status', { providerId: other.id })).rejects.toThrow('wants an API key')
  await other.stop()
  await expect(invoke('ollama:status', { providerId: other.id })).rejects.toThrow(
    `Cannot reach Ollama at ${other.origin}`,
  )
  await expect(invoke('ollama:list', { providerId: 'a' })).rejects.toThrow('is not an Ollama server')
})

test('an agent that another one calls is sent no more than its own model can read', async () => {
  const { ollama, server, create, ask } = await openOllamaWorld()
  const spawn = { call: 'spawn_agent', input: { task: 'Look around', model: MODEL_ID } }
  // The calling agent gets the answers under `go`: first the call of the other agent, then its
  // closing words. Whatever else is asked falls to `*`.
  server.play({ go: [spawn, 'Done.'], '*': ['I have looked.'] })
  await ask(await create(), 'go')
  // One load, for the called agent's model. It has no session of its own, so its model is made
  // ready by `readyModel` and not by `ready`.
  expect(ollama.requests.filter(({ path }) => path === '/api/generate')).toHaveLength(1)
  expect(ollama.chats.filter(({ wasCut }) => wasCut)).toEqual([])
  const results = server.requests.flatMap(({ turns }) => turns.at(-1)?.results?.map(({ text }) => text) ?? [])
  // The refusal comes back to the calling agent as the result of its tool call, so it can go on
  // and finish its own turn.
  expect(results.at(-1)).toContain('context window')
})
