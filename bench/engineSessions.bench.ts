import { mkdirSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { type SessionConfig, setEngineDataDir, TarvoCore } from '@loomdesk/engine-core'
import type { ProviderMessage } from '@loomdesk/engine-shared'
import { startModelServer } from '../test/support/modelServer/index.ts'
import type { Measurement } from '../tools/bench.ts'
import { median, time } from './measure.ts'

const LONG = 10_000
const ROUNDS = 15
const IDLE_SESSIONS = 50
const IDLE_MESSAGES = 100

/** What it costs to open a long conversation and to go on with it, and what sessions take that nobody uses. */
export async function bench(): Promise<Measurement[]> {
  // The system's folder for temporary files is often kept in memory, where flushing costs nothing.
  const cache = join(import.meta.dirname, '..', '.cache')
  mkdirSync(cache, { recursive: true })
  const folder = await mkdtemp(join(cache, 'bench-engine-'))
  setEngineDataDir(folder)
  const core = await TarvoCore.create()
  try {
    const config = await configure(folder)
    const short = await measureTurns(core, { ...config, sessionId: 'short' }, 0)
    const long = await measureTurns(core, { ...config, sessionId: 'long' }, LONG)
    return [
      {
        name: `a turn of a session with ${LONG} messages`,
        baseline: 'one of a new session',
        ratio: long.turn / short.turn,
        detail: `${toMilliseconds(long.turn)} and ${toMilliseconds(short.turn)}; opening it took ${toMilliseconds(long.open)}`,
      },
      await measureIdleSessions(core, config),
    ]
  } finally {
    await core.dispose()
    await rm(folder, { recursive: true })
  }
}

async function measureTurns(
  core: TarvoCore,
  config: SessionConfig & { sessionId: string },
  messageCount: number,
): Promise<{ open: number; turn: number }> {
  const { sessionId } = config
  await core.replaceMessages(sessionId, createConversation(messageCount))
  const open = await time(() => core.start({ config, interactive: true }))
  const turns: number[] = []
  for (let round = 0; round < ROUNDS; round += 1) {
    turns.push(await time(() => core.send({ sessionId, prompt: 'Go on.' })))
  }
  await core.stop(sessionId)
  return { open, turn: median(turns) }
}

async function measureIdleSessions(core: TarvoCore, config: SessionConfig): Promise<Measurement> {
  const before = measureHeap()
  for (let index = 0; index < IDLE_SESSIONS; index += 1) {
    const sessionConfig = { ...config, sessionId: `idle_${index}` }
    const initialMessages = createConversation(IDLE_MESSAGES)
    await core.start({ config: sessionConfig, interactive: true, initialMessages, prompt: 'Go on.' })
  }
  const after = measureHeap()
  const textSize = JSON.stringify(createConversation(IDLE_MESSAGES)).length
  return {
    name: `memory with ${IDLE_SESSIONS} idle sessions of ${IDLE_MESSAGES} messages`,
    baseline: 'the same engine without them',
    ratio: after / before,
    detail: `${toKilobytes((after - before) / IDLE_SESSIONS)} for each, with ${toKilobytes(textSize)} of text`,
  }
}

/** The model's answer comes from memory, so that only the engine is measured. */
async function configure(cwd: string): Promise<SessionConfig> {
  await using server = await startModelServer()
  server.play(['Fine.'])
  const request = { model: 'pretend-large', stream: true, messages: [{ role: 'user', content: 'Go on.' }] }
  const response = await fetch(`${server.url}/chat/completions`, { method: 'POST', body: JSON.stringify(request) })
  const answer = await response.text()
  const providerId = 'openai-compatible'
  const providerConfig = { providerId, fetch: async () => new Response(answer) }
  return { providerId, modelId: 'pretend-large', apiKey: 'any', baseUrl: server.url, providerConfig, cwd }
}

function createConversation(messageCount: number): ProviderMessage[] {
  return Array.from({ length: messageCount }, (_, index) => ({
    id: `msg_${index}`,
    role: index % 2 === 0 ? 'user' : 'assistant',
    content: [{ type: 'text', text: `${index} ${'A line of a long conversation. '.repeat(12)}` }],
    ts: index,
  }))
}

function measureHeap(): number {
  setFlagsFromString('--expose_gc')
  const collectGarbage = runInNewContext('gc') as () => void
  collectGarbage()
  return process.memoryUsage().heapUsed
}

function toMilliseconds(milliseconds: number): string {
  return `${milliseconds.toFixed(1)} ms`
}

function toKilobytes(bytes: number): string {
  return `${Math.round(bytes / 1024)} KB`
}
