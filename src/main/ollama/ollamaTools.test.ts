/*
 * Plays whole sessions against a scripted model server and compares the texts that the Ollama
 * tools send back to it. A script is queued first, then one message sets the agent going, and the
 * results are read from the requests that the server has recorded. The tools under test are loaded
 * through `tool_search` at the start, so the answers to those loads come first and a negative
 * slice leaves them out.
 */
import { expect, test } from 'vitest'
import { openOllamaWorld } from './ollama.fixture.ts'

const load = (name: string) => ({ call: 'tool_search', input: { name, load: true } })

test('an agent finds a model and has it downloaded, each after a card, while it goes on', async () => {
  const { ollama, server, invoke, create, heard, events } = await openOllamaWorld()
  // Held before the agent starts, so that the download is still in flight when `ollama_pulls` asks
  // for it and when the turn ends.
  const letGo = ollama.hold('downloading')
  const model = 'hf.co/pretend/small-coder-GGUF'
  server.play([
    ['ollama_list', 'ollama_search', 'ollama_pull', 'ollama_pulls'].map(load),
    { call: 'ollama_list', input: {} },
    { call: 'ollama_search', input: { query: 'small-coder' } },
    { call: 'ollama_pull', input: { model } },
    { call: 'ollama_pulls', input: {} },
    'It is on its way.',
  ])
  const sessionId = await create('auto')
  await invoke('session:send', { sessionId, text: 'Get me a small coding model' })
  const asked = () => events.flatMap((event) => (event.kind === 'approval-requested' ? [event.payload] : []))
  // Only these two declare the effect `network`. The script calls them one after the other, so the
  // second card appears only once the first is answered.
  for (const [index, toolName] of ['ollama_search', 'ollama_pull'].entries()) {
    await expect.poll(asked).toHaveLength(index + 1)
    const { approvalId, ...request } = asked()[index]!
    expect(request).toMatchObject({ toolName })
    await invoke('approval:resolve', { sessionId, approvalId, decision: 'allow' })
  }
  await expect.poll(async () => (await invoke('session:readTurns', { sessionId })).length).toBe(1)
  expect(asked()).toHaveLength(2)
  // A request carries the earlier turns too, so only the last one is read. Otherwise results would
  // count several times.
  const results = server.requests.flatMap(({ turns }) => turns.at(-1)?.results?.map(({ text }) => text) ?? [])
  expect(results.slice(-4)).toMatchObject([
    expect.stringContaining('- llama3.1:8b (4.9 GB, 8.0B, Q4_K_M), 131072 ctx, capabilities: completion/tools'),
    expect.stringContaining(`- ${model}, 120000 downloads`),
    `Downloading ${model} onto "Workshop". It runs in the background and survives this turn — check it with ollama_pulls.`,
    expect.stringMatching(/^- hf.co\/pretend\/small-coder-GGUF on "Workshop": \w+, \d+% \(\d\.\d GB of \d\.\d GB\)$/),
  ])
  letGo()
  await expect.poll(() => heard('ollama-pull').at(-1)).toMatchObject({ phase: 'done' })
})

test('an agent that names no server, or one of several with its name, learns what to say instead', async () => {
  const { ollama, addServer, server, create, ask } = await openOllamaWorld()
  const twin = await addServer('Attic')
  // Differs from "Attic" only in case, so "ATTIC" fits both.
  const third = await addServer('attic')
  await third.stop()
  server.play([
    ['ollama_list', 'ollama_servers', 'ollama_remove'].map(load),
    { call: 'ollama_servers', input: {} },
    ...[{}, { server: 'ATTIC' }, { server: 'Cellar' }, { server: 'workshop' }].map((input) => ({
      call: 'ollama_list',
      input,
    })),
    { call: 'ollama_remove', input: { server: twin.id, model: 'nothing' } },
    'Done.',
  ])
  const sessionId = await create('yolo')
  await ask(sessionId, 'Look')
  const results = server.requests.flatMap(({ turns }) => turns.at(-1)?.results?.map(({ text }) => text) ?? [])
  // One answer of `ollama_servers`, four of `ollama_list` and one of `ollama_remove`.
  const [servers = '', ...others] = results.slice(-6)
  expect(servers.split('\n')).toMatchObject([
    `- ${ollama.id}: "Workshop" at ${ollama.origin} — Ollama 0.14.2, 2 model(s) installed, 0 in memory`,
    expect.stringContaining(twin.id),
    expect.stringContaining(`"attic" — NOT RESPONDING (Cannot reach Ollama at ${third.origin}`),
  ])
  // In the order of the calls: no name, a name that two share, an unknown name, a name in other
  // case, and an id. The 404 shows that the id led to a server that answered.
  expect(others).toMatchObject([
    expect.stringContaining('There are 3 Ollama servers, so you must say which one: "Workshop", "Attic", "attic".'),
    expect.stringContaining(`Use its id instead: ${twin.id}, ${third.id}.`),
    expect.stringContaining(`There is no Ollama server called "Cellar". Registered ones: "Workshop" (${ollama.id}),`),
    expect.stringContaining('llama3.1:8b'),
    expect.stringContaining('HTTP 404'),
  ])
})
