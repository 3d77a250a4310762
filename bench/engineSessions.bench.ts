/*
 * Times how the engine opens, continues, compacts and lists conversations, and weighs the heap
 * that idle sessions keep. One folder and one core serve the measurements, which run one after
 * another, while the history opens a core of its own in a subfolder. The model's answers are
 * recorded once from a local server and then given again by the fetch inside the session config,
 * which each measurement spreads into the configs of its own sessions. Sessions are told apart by
 * their ids alone, so an id must not be used twice on the shared core.
 */
import { appendFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { type SessionConfig, TarvoCore } from '@loomdesk/engine-core/host'
import { CoreSessionService } from '@loomdesk/engine-core/sessions'
import { openTelemetry } from '@loomdesk/engine-core/telemetry'
import { createTool, type ProviderMessage } from '@loomdesk/engine-shared'
import { z } from 'zod'
import { startModelServer } from '../test/support/modelServer/index.ts'
import { makeFolderOnDisk, type Measurement, median, time, timeByTurns } from './measure.ts'
import { readHeap } from './memory.ts'

const LONG = 10_000
const ROUNDS = 15
const IDLE_SESSIONS = 50
const IDLE_MESSAGES = 100
const WAITING_TOOLS = 1200
const WORDS = 2000
const LISTED = 500

/** Good enough for a summary. */
const ANSWER = 'All of it was about one long conversation, in which people asked for nothing else than to go on.'

export const title = 'Sessions in the engine'

/** What it costs to open a long conversation and to go on with it, and what sessions take that nobody uses. */
export async function bench(): Promise<Measurement[]> {
  const folder = makeFolderOnDisk()
  const core = await TarvoCore.create({ dataDir: folder })
  try {
    const config = await configure(folder)
    // The entries are awaited in order, so no two measurements run at once. The idle sessions are
    // left open by their measurement and therefore come after those that time turns on the same
    // core.
    return [
      ...(await measureTurns(core, config)),
      await measureReports(core, folder),
      ...(await measureCompaction(core, config)),
      await measureWaitingTools(core, config),
      await measureIdleSessions(core, config),
      await measureHistory(config),
    ]
  } finally {
    // The core keeps its data in the folder, so it has to let go of it before the folder is
    // removed.
    await core.dispose()
    await rm(folder, { recursive: true })
  }
}

async function measureTurns(core: TarvoCore, config: SessionConfig): Promise<Measurement[]> {
  const open = async (sessionId: string, messageCount: number) => {
    // The conversation is stored before the clock starts, so that only the start of the session is
    // timed.
    await core.replaceMessages(sessionId, createConversation(messageCount))
    return time(() => core.start({ config: { ...config, sessionId }, interactive: true }))
  }
  // Nobody needs the time of this one, but the session has to be open before the turns below can
  // compare it with the long one.
  await open('short', 0)
  const opening = await open('long', LONG)
  const takeTurn = (sessionId: string) => core.send({ sessionId, prompt: 'Go on.' })
  const turns = await timeByTurns(ROUNDS, { short: () => takeTurn('short'), long: () => takeTurn('long') })
  await Promise.all([core.stop('short'), core.stop('long')])
  return [
    { name: `to open one with ${LONG} messages`, value: opening, unit: 'ms' },
    {
      name: `a turn after ${LONG} messages`,
      value: turns.long,
      unit: 'ms',
      baseline: { name: 'one of a new session', value: turns.short },
    },
  ]
}

async function measureReports(core: TarvoCore, dataDir: string): Promise<Measurement> {
  // The split cuts behind each space and keeps it, so the answer becomes 2000 pieces of 'word '
  // and not a single one. This needs a config of its own, as the shared one replays a short
  // answer.
  const config = await configure(dataDir, 'word '.repeat(WORDS).split(/(?<= )/))
  // Writes at once and blocks until the line is in the file, so the cost of the log falls into the
  // reported turn. The metadata is spread last: a field named msg in it would replace the message.
  const write = (message: string, metadata?: object) =>
    appendFileSync(join(dataDir, 'app.log'), `${JSON.stringify({ msg: message, ...metadata })}\n`)
  const telemetry = openTelemetry({ dataDir, logger: { debug: () => {}, log: write } })
  await core.start({ config: { ...config, sessionId: 'silent' }, interactive: true })
  await core.start({ config: { ...config, sessionId: 'reported', telemetry }, interactive: true })
  const takeTurn = (sessionId: string) => core.send({ sessionId, prompt: 'Go on.' })
  // The goal is about one percent: where a silent turn takes 100 ms, a reported one has 101 ms.
  // This measurement therefore takes 101 rounds and not the 15 of the others.
  const turns = await timeByTurns(101, { silent: () => takeTurn('silent'), reported: () => takeTurn('reported') })
  await Promise.all([core.stop('silent'), core.stop('reported')])
  return {
    name: `a turn of ${WORDS} words with reports`,
    value: turns.reported,
    unit: 'ms',
    baseline: { name: 'one without', value: turns.silent },
    goal: { underTimes: 1.01 },
  }
}

/** What it costs to look before each request whether the conversation still fits, and to make it fit. */
async function measureCompaction(core: TarvoCore, config: SessionConfig): Promise<Measurement[]> {
  const { modelId, providerConfig } = config
  // The window has to hold the whole conversation. Its 10,000 texts have about 377 characters
  // each, 3.77 million together, which stays below 4,000,000 even if each character were a token.
  const knownModels = { [modelId]: { id: modelId, contextWindow: 4_000_000 } }
  // Shared by all sessions started below. It holds the time of the latest request only, which is
  // enough because each send is awaited before the next one begins.
  let askedAt = 0
  const watched = {
    ...providerConfig!,
    // Notes the moment at which the engine asks the model, then hands out the recorded answer. The
    // recorded fetch takes no parameters, so the argument only satisfies the type.
    fetch: async () => {
      askedAt = performance.now()
      return providerConfig!.fetch!('')
    },
  }
  const start = async (sessionId: string, enabled: boolean) => {
    await core.replaceMessages(sessionId, createConversation(LONG))
    const sessionConfig = { ...config, sessionId, knownModels, compaction: { enabled }, providerConfig: watched }
    await core.start({ config: sessionConfig, interactive: true })
  }
  // The keys are the ids of the two sessions as well as the names of their times, so renaming one
  // means renaming it in the comparison and in the results below too.
  const times: Record<string, number[]> = { unchecked: [], checked: [] }
  for (const sessionId of Object.keys(times)) await start(sessionId, sessionId === 'checked')
  for (let round = 0; round < ROUNDS; round += 1) {
    // Both sessions take a turn in each round, so that a slow moment of the machine does not fall
    // on one of them alone.
    for (const [sessionId, measured] of Object.entries(times)) {
      const sentAt = performance.now()
      await core.send({ sessionId, prompt: 'Go on.' })
      // Ends at the request and leaves the answer out: sent at 1000 and asked at 1012 gives 12 ms.
      // If a turn made several requests, the last one would count.
      measured.push(askedAt - sentAt)
    }
  }
  await Promise.all(Object.keys(times).map((sessionId) => core.stop(sessionId)))

  const compacting: number[] = []
  for (let round = 0; round < 5; round += 1) {
    // Each round needs a new session with the full conversation, because a compacted one would
    // have less left to sum up. Storing, starting and the first turn stay outside the timed part.
    const sessionId = `compacted-${round}`
    await start(sessionId, true)
    await core.send({ sessionId, prompt: 'Go on.' })
    compacting.push(await time(() => core.compact(sessionId, new AbortController().signal)))
    await core.stop(sessionId)
  }
  return [
    {
      name: `from a message to its request after ${LONG} others, with a look at their size`,
      value: median(times['checked']!),
      unit: 'ms',
      baseline: { name: 'without it', value: median(times['unchecked']!) },
      goal: { underTimes: 1.1 },
    },
    {
      name: `to sum ${LONG} messages up, without the model’s time`,
      value: median(compacting),
      unit: 'ms',
      goal: { under: 300 },
    },
  ]
}

async function measureWaitingTools(core: TarvoCore, config: SessionConfig): Promise<Measurement> {
  const inputSchema = z.object({ title: z.string(), position: z.number().optional() })
  // Makes 1200 new tools for each call. It is called inside the timed function, so making them
  // counts towards the turn with many tools. Only the input schema is shared.
  const createTools = () =>
    Array.from({ length: WAITING_TOOLS }, (_, index) =>
      createTool({ name: `board_${index}`, description: 'Draws on a board.', inputSchema, execute: async () => '' }),
    )
  // The prompt goes along with the start, so the time covers the start, the first turn and the
  // stop. A first turn happens once in a session, which is why each round brings its own id.
  const takeFirstTurn = async (sessionId: string, toolFamilies: SessionConfig['toolFamilies']) => {
    await core.start({ config: { ...config, sessionId, toolFamilies }, interactive: true, prompt: 'Go on.' })
    await core.stop(sessionId)
  }
  const turns = await timeByTurns(ROUNDS, {
    none: (round) => takeFirstTurn(`none_${round}`, []),
    many: (round) =>
      takeFirstTurn(`many_${round}`, [{ identity: 'boards', category: 'workspace', tools: createTools() }]),
  })
  return {
    name: `the first turn where ${WAITING_TOOLS} tools wait`,
    value: turns.many,
    unit: 'ms',
    baseline: { name: 'one without them', value: turns.none },
    goal: { underTimes: 1.05 },
  }
}

async function measureIdleSessions(core: TarvoCore, config: SessionConfig): Promise<Measurement> {
  const before = await readHeap()
  // None of these sessions is stopped, since the second look at the heap must find them all alive.
  // They end when bench disposes of the core.
  for (let index = 0; index < IDLE_SESSIONS; index += 1) {
    const sessionConfig = { ...config, sessionId: `idle_${index}` }
    // Made anew for each session, so that no two of them share message objects and look smaller
    // than they are.
    const initialMessages = createConversation(IDLE_MESSAGES)
    await core.start({ config: sessionConfig, interactive: true, initialMessages, prompt: 'Go on.' })
  }
  const after = await readHeap()
  // The growth is divided among the 50 sessions and turned from bytes into kB: 25,000,000 bytes
  // more make 500 kB for each. The baseline counts characters of JSON, which are bytes here
  // because the text is plain ASCII.
  return {
    name: `memory for an idle one with ${IDLE_MESSAGES} messages`,
    value: (after - before) / IDLE_SESSIONS / 1000,
    unit: 'kB',
    baseline: { name: 'its text', value: JSON.stringify(createConversation(IDLE_MESSAGES)).length / 1000 },
  }
}

async function measureHistory({ cwd, providerId, modelId }: SessionConfig): Promise<Measurement> {
  // A directory of its own keeps the sessions of the other measurements out of the list. It lies
  // in the folder of the bench and is removed along with it.
  const dataDir = join(cwd, 'history')
  const service = new CoreSessionService({ databaseDir: dataDir, sessionsDir: join(dataDir, 'sessions') })
  for (let index = 0; index < LISTED; index += 1) {
    const sessionId = `listed_${index}`
    const features = { enableTools: true, enableSpawn: false, enableSquads: false, interactive: true }
    const place = { cwd, workspaceRoot: cwd, pid: process.pid, source: 'bench', startedAt: new Date().toISOString() }
    const model = { provider: providerId, model: modelId }
    await service.createRootSessionWithArtifacts({ sessionId, prompt: 'Go on.', ...features, ...place, ...model })
    await service.updateSessionStatus(sessionId, 'completed', 0, { totalCost: 0 })
  }
  // The service filled the directory without a core. It is closed before the core opens the same
  // data, and neither step is timed.
  await service.dispose()
  const core = await TarvoCore.create({ dataDir })
  const times: number[] = []
  for (let round = 0; round < ROUNDS; round += 1) {
    times.push(await time(() => core.listSessionHistory({ limit: LISTED })))
  }
  await core.dispose()
  return { name: `the history of ${LISTED} sessions`, value: median(times), unit: 'ms', goal: { under: 50 } }
}

/** The model's answer comes from memory, so that only the engine is measured. */
async function configure(cwd: string, answer = [ANSWER]): Promise<SessionConfig> {
  // The server lives only until this function returns, so the base URL in the config leads nowhere
  // afterwards. Sessions work nevertheless, because their requests go to the fetch below.
  await using server = await startModelServer()
  server.play([answer])
  const request = { model: 'pretend-large', stream: true, messages: [{ role: 'user', content: 'Go on.' }] }
  const response = await fetch(`${server.url}/chat/completions`, { method: 'POST', body: JSON.stringify(request) })
  // Waits for the end of the stream and keeps it as text. A response can be read only once, so the
  // fetch below wraps this text in a new one for each request.
  const body = await response.text()
  const providerId = 'openai-compatible'
  const providerConfig = { providerId, fetch: async () => new Response(body) }
  return { providerId, modelId: 'pretend-large', apiKey: 'any', baseUrl: server.url, providerConfig, cwd }
}

/**
 * Starts with the user and alternates, so an even count ends with the assistant and the next
 * prompt keeps the order. A count of 0 gives an empty conversation. Equal counts give equal
 * messages, ids included, because everything derives from the index.
 */
function createConversation(messageCount: number): ProviderMessage[] {
  return Array.from({ length: messageCount }, (_, index) => ({
    id: `msg_${index}`,
    role: index % 2 === 0 ? 'user' : 'assistant',
    content: [{ type: 'text', text: `${index} ${'A line of a long conversation. '.repeat(12)}` }],
    ts: index,
  }))
}
