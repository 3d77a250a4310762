/*
 * Measures two costs of MCP servers: a tool call through McpManager against the same request
 * written straight to a server's stdin, and the first answer of a new session with four servers
 * against one with none. The calls run in batches of 200, on servers that have each answered once
 * before the timing. The first answers come from two whole applications that share one model
 * server and take turns. Both halves work in one folder, which is removed at the end.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { createMcpClientFactory, McpManager } from '@loomdesk/engine-core/mcp'
import { startModelServer } from '../test/support/modelServer/index.ts'
import { projectRoot } from '../tools/process.ts'
import { makeFolderOnDisk, type Measurement, median, time, timeByTurns } from './measure.ts'
import { openApplication } from './services.ts'

const CALLS = 200
const SERVERS = 4
const SESSIONS = 9

/** As long as a fast model takes for its first word. */
const MODEL_MS = 500

const program = join(projectRoot, 'test', 'support', 'mcpServer.ts')

export const title = 'MCP servers'

/** What agents wait for when they call a server's tool, and what people wait for who have servers. */
export async function bench(): Promise<Measurement[]> {
  const folder = makeFolderOnDisk()
  try {
    const { managed, piped } = await measureCalls(folder)
    const { without, withServers } = await measureFirstAnswer(folder)
    // Both batch times are divided by CALLS, so 300 ms for a batch read as 1.5 ms for a call. The
    // goal lets the manager add less than 1 ms to what the pipe takes.
    return [
      {
        name: 'a call of a tool',
        value: managed / CALLS,
        unit: 'ms',
        baseline: { name: 'the bare pipe', value: piped / CALLS },
        goal: { under: piped / CALLS + 1 },
      },
      {
        name: `the first answer of a session with ${SERVERS} servers`,
        value: withServers,
        unit: 'ms',
        baseline: { name: 'without servers', value: without },
        goal: { underTimes: 1.1 },
      },
    ]
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

async function measureCalls(folder: string) {
  // The manager's server and the bare one run the same program with the same arguments, so the
  // difference lies in how they are called.
  const args = [program, join(folder, 'calls')]
  const secretStore = { get: () => null, set: async () => {}, delete: async () => {} }
  const manager = new McpManager({
    createClient: createMcpClientFactory(() => ({ settingsPath: join(folder, 'none.json'), secretStore })),
  })
  manager.configure([{ name: 'files', transport: { type: 'stdio', command: process.execPath, args } }])
  const call = { serverName: 'files', toolName: 'echo', arguments: { text: 'Hello' } }
  // This call is not timed, so what the manager does only once for a server, such as starting it,
  // stays out of the batches.
  await manager.callTool(call)

  const server = spawn(process.execPath, args, { stdio: ['pipe', 'pipe', 'inherit'] })
  const lines = createInterface({ input: server.stdout })
  // One id serves all requests, because ask() takes the next line as the answer whatever its id.
  // That holds only while the server writes one line for each request and calls do not overlap.
  const request = {
    jsonrpc: '2.0',
    id: 1,
    method: 'tools/call',
    params: { name: 'echo', arguments: { text: 'Hello' } },
  }
  const ask = async () => {
    // Listening starts before the request goes out, so the answer cannot arrive unheard.
    const answered = once(lines, 'line')
    server.stdin.write(`${JSON.stringify(request)}\n`)
    await answered
  }
  await ask()
  try {
    return await timeByTurns(7, {
      managed: () => repeat(() => manager.callTool(call)),
      piped: () => repeat(ask),
    })
  } finally {
    server.kill()
    await manager.dispose()
  }
}

async function repeat(work: () => Promise<unknown>): Promise<void> {
  // Each call waits for the one before it, which the shared line reader of the bare pipe depends
  // on.
  for (let index = 0; index < CALLS; index++) await work()
}

async function measureFirstAnswer(folder: string) {
  const model = await startModelServer()
  // Nine sessions in each of two applications need 18 answers. The wait of 500 ms is part of both
  // medians: if a first answer takes 520 ms without servers, the goal allows just under 572 ms
  // with them.
  model.play(Array.from({ length: 2 * SESSIONS }, () => [{ wait: MODEL_MS }, 'Hello.']))
  const [bare, served] = [
    await openWithServers(join(folder, 'bare'), model.url, 0),
    await openWithServers(join(folder, 'served'), model.url, SERVERS),
  ]
  const times: Record<'without' | 'withServers', number[]> = { without: [], withServers: [] }
  for (let round = 0; round < SESSIONS; round++) {
    times.without.push(await bare.answerFirst())
    times.withServers.push(await served.answerFirst())
  }
  await Promise.all([bare.close(), served.close()])
  await model.close()
  return { without: median(times.without), withServers: median(times.withServers) }
}

async function openWithServers(folder: string, modelServer: string, serverCount: number) {
  const settings = join(folder, 'data', 'settings')
  mkdirSync(settings, { recursive: true })
  const transport = { type: 'stdio', command: process.execPath, args: [program, join(folder, 'calls')] }
  const servers = Array.from({ length: serverCount }, (_, index) => [`server${index}`, { transport }])
  // The settings are in place before the application opens, so that it can find them. With a count
  // of 0 the file still exists, but names no server.
  writeFileSync(join(settings, 'tarvo_mcp_settings.json'), JSON.stringify({ mcpServers: Object.fromEntries(servers) }))
  const { createSession, ask, invoke, close } = await openApplication(folder, modelServer)
  return {
    async answerFirst(): Promise<number> {
      const sessionId = await createSession()
      // Only the question is timed. The session is new each time, as a second answer would not
      // show the cost of a first, and is deleted afterwards so that sessions do not pile up over
      // the rounds.
      const duration = await time(() => ask(sessionId))
      await invoke('session:delete', { sessionId })
      return duration
    },
    close,
  }
}
